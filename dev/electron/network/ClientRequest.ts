/*
 * Sends a request to this computer and follows redirects itself, one hop at a time. `end` starts
 * the loop in `#ask`, which has `#send` make each hop; listeners hear "redirect", "response" or
 * "error". One abort signal serves all hops.
 */
import { EventEmitter } from "node:events";
import http from "node:http";
import https from "node:https";

const THIS_COMPUTER = new Set(["localhost", "127.0.0.1", "[::1]"]);
const MOST_REDIRECTS = 20;

export function refuseOutside(address: URL): void {
  if (!THIS_COMPUTER.has(address.hostname)) throw new Error("net::ERR_BLOCKED_BY_CLIENT");
}

/** A request without a body, which tells of each redirect before it follows. */
export class ClientRequest extends EventEmitter implements Pick<Electron.ClientRequest, "abort" | "followRedirect"> {
  readonly #options: Electron.ClientRequestConstructorOptions;
  readonly #aborted = new AbortController();
  #follows = false;

  constructor(options: Electron.ClientRequestConstructorOptions) {
    super();
    this.#options = options;
  }

  end(): void {
    // After an abort the failure is dropped, so the program hears no "error" for it.
    this.#ask().catch((error) => this.#aborted.signal.aborted || this.emit("error", error));
  }

  abort(): void {
    this.#aborted.abort();
  }

  /** Counts only from inside a listener of "redirect". */
  followRedirect(): void {
    this.#follows = true;
  }

  async #ask(): Promise<void> {
    const { url = "", method = "GET", redirect = "follow" } = this.#options;
    let address = new URL(url);
    // Counting from 0 through 20 allows 21 requests; a redirect from the last is still told of,
    // then ends in the error below.
    for (let redirects = 0; redirects <= MOST_REDIRECTS; redirects += 1) {
      const response = await this.#send(address);
      const { statusCode = 0, headers } = response;
      if (statusCode < 300 || statusCode > 399 || !headers.location) return void this.emit("response", response);
      response.destroy();
      address = new URL(headers.location, address);
      // Set before the event: with "manual" it starts false, and a listener must call
      // `followRedirect` before `emit` returns.
      this.#follows = redirect === "follow";
      if (redirect !== "error") this.emit("redirect", statusCode, method, address.href, {});
      if (!this.#follows) throw new Error("Redirect was cancelled");
    }
    throw new Error("net::ERR_TOO_MANY_REDIRECTS");
  }

  #send(address: URL): Promise<http.IncomingMessage> {
    // Checked at each hop, so a redirect can't lead off this computer.
    refuseOutside(address);
    const { method, headers } = this.#options;
    return new Promise((resolve, reject) => {
      (address.protocol === "https:" ? https : http)
        .request(address, { method, headers, agent: false, signal: this.#aborted.signal }, resolve)
        .on("error", (cause) => reject(new Error("net::ERR_CONNECTION_FAILED", { cause })))
        .end();
    });
  }
}

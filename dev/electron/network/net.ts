import { ClientRequest, refuseOutside } from "./ClientRequest.ts";

/** The main process's way to the network. On the stand-in it ends at this computer, so no test meets a real service. */
export const net: Pick<Electron.Net, "fetch" | "request"> = {
  async fetch(input, init) {
    refuseOutside(new URL(typeof input === "string" ? input : input.url));
    const { body, status, statusText, headers } = await fetch(input, init).catch((error: unknown) => {
      throw init?.signal?.aborted ? error : new Error("net::ERR_CONNECTION_FAILED", { cause: error });
    });
    // Electron's answer doesn't tell where it came from after a redirect.
    return new Response(body && cutOffBy(body, init?.signal), { status, statusText, headers });
  },
  request: (options) =>
    new ClientRequest(typeof options === "string" ? { url: options } : options) as unknown as Electron.ClientRequest,
};

/** As on Electron, a body that the program itself ends says only that, and not why. */
function cutOffBy(body: ReadableStream, signal: AbortSignal | null | undefined): ReadableStream {
  const { readable, writable } = new TransformStream();
  body.pipeTo(writable, { preventAbort: true }).catch((error) => {
    void writable.abort(signal?.aborted ? new DOMException("The operation was aborted", "AbortError") : error);
  });
  return readable;
}

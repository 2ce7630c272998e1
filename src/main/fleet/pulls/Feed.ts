/** One of the web app's feeds: when it is read, and how one page of it is fetched. */

import { isJsonObject } from "../../../shared/json.ts";
import { httpRequest } from "../../base/http.ts";
import { log, messageOf } from "../../base/log.ts";
import { every, withTimeout } from "../../base/time/timing.ts";
import { forgetRefusedJwt, getAppJwt } from "../../webApp/appJwt.ts";
import { appTargetBase } from "../../webApp/origin.ts";

const STARTUP_DELAY_MS = 90_000;
const PULL_INTERVAL_MS = 15 * 60_000;
/** For the response, and again for its body. */
const FETCH_TIMEOUT_MS = 60_000;

export type FeedFailure =
  "no-jwt" | "fetch-failed" | "auth-churn" | "collection-missing" | "http-error" | "parse-failed";

type Body = Record<string, unknown>;

interface Traits {
  /** Of its log lines. */
  tag: string;
  name: string;
  /** Its server may say, with a 404, that it has no such collection. */
  mayBeMissing?: boolean;
}

export class Feed {
  readonly #traits: Traits;
  #armed = false;
  #waitsForToken = false;

  constructor(traits: Traits) {
    this.#traits = traits;
  }

  /** A second call does nothing. */
  arm(cycle: () => unknown): void {
    if (this.#armed) return;
    this.#armed = true;
    setTimeout(cycle, STARTUP_DELAY_MS).unref();
    every(PULL_INTERVAL_MS, cycle);
  }

  /** A body that is no object reads as an empty one. A token that is refused is replaced, once. */
  async fetchPage(path: string): Promise<Body | FeedFailure> {
    for (let attempt = 1; attempt <= 2; attempt += 1) {
      const token = await getAppJwt();
      if (!token && !this.#waitsForToken) this.say("no signed-in renderer to mint a JWT — waiting");
      this.#waitsForToken = !token;
      if (!token) return "no-jwt";
      const answer = await this.#ask(path, token);
      if (answer !== "auth-churn") return answer;
      forgetRefusedJwt(token);
    }
    return "auth-churn";
  }

  say(message: string): void {
    log(this.#traits.tag, message);
  }

  async #ask(path: string, token: string): Promise<Body | FeedFailure> {
    const exchange = new AbortController();
    let step: "fetch" | "parse" = "fetch";
    try {
      const request = httpRequest(new URL(path, appTargetBase()), {
        headers: { Authorization: `Bearer ${token}` },
        timeoutMs: 2 * FETCH_TIMEOUT_MS,
        signal: exchange.signal,
      });
      const response = await this.#inTime(request, "fetch");
      step = "parse";
      return response.ok ? await this.#bodyOf(response) : await this.#refusal(response);
    } catch (error) {
      this.say(`feed ${step} failed: ${messageOf(error)}`);
      return `${step}-failed`;
    } finally {
      // Ends a request whose deadline has passed, and a body that nobody reads.
      exchange.abort();
    }
  }

  async #refusal(response: Response): Promise<FeedFailure> {
    if (response.status === 401) return "auth-churn";
    if (this.#traits.mayBeMissing && (await this.#isCollectionMissing(response))) return "collection-missing";
    this.say(`feed → ${response.status}`);
    return "http-error";
  }

  async #isCollectionMissing(response: Response): Promise<boolean> {
    if (response.status !== 404) return false;
    const body = await this.#bodyOf(response).catch(() => null);
    return body?.reason === "collection_missing";
  }

  async #bodyOf(response: Response): Promise<Body> {
    const body: unknown = await this.#inTime(response.json(), "body");
    return isJsonObject(body) ? body : {};
  }

  #inTime<T>(work: Promise<T>, what: string): Promise<T> {
    const tooLate = `${this.#traits.name} feed ${what} timed out after ${FETCH_TIMEOUT_MS}ms`;
    return withTimeout(work, FETCH_TIMEOUT_MS, tooLate);
  }
}

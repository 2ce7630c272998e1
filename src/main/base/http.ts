import { net } from "electron";

export interface HttpOptions extends Pick<RequestInit, "method" | "headers" | "body" | "redirect"> {
  /** For the whole exchange, up to the last byte of the body. When it passes, the failure is named "TimeoutError". */
  timeoutMs: number;
  /** Ends the request sooner. */
  signal?: AbortSignal;
}

/**
 * The one way in which the main process asks the network. Electron's `net` knows the clinic's proxy and the
 * certificates that Windows trusts, which Node's `fetch` doesn't. The web app's cookies and cache stay out of it.
 */
export function httpRequest(address: string | URL, { timeoutMs, signal, ...request }: HttpOptions): Promise<Response> {
  const limit = AbortSignal.timeout(timeoutMs);
  return net.fetch(String(address), {
    ...request,
    credentials: "omit",
    cache: "no-store",
    signal: signal ? AbortSignal.any([limit, signal]) : limit,
  });
}

import { net } from "electron";
import { unlessAborted } from "./time/timing.ts";

export interface HttpOptions extends Pick<RequestInit, "method" | "headers" | "body" | "redirect"> {
  /** For the whole exchange, up to the last byte of the body. */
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

/**
 * Fetches what the program will run, or judge that by. Every step of the way must be HTTPS, and `net.fetch` tells of
 * no redirect. The time limit holds until the headers, and then anew for each piece of the body.
 */
export async function httpsGetBuffer(
  url: string,
  maxBytes: number,
  timeoutMs: number,
  signal: AbortSignal,
): Promise<Buffer> {
  if (!isHttps(url)) throw new Error("refusing non-https url");
  const request = net.request({ url, redirect: "manual", credentials: "omit", cache: "no-store" });
  const { promise: body, resolve, reject } = Promise.withResolvers<Buffer>();
  const fail = (message: string) => reject(new Error(message));
  let limit = setTimeout(fail, timeoutMs, "This operation was aborted").unref();

  request.on("error", reject);
  request.on("redirect", (_status, _method, next) => {
    if (isHttps(next)) request.followRedirect();
    else fail("refusing redirect to non-https");
  });
  request.on("response", (response) => {
    response.on("error", reject);
    const refusal = whyUnwanted(response, maxBytes);
    if (refusal) return fail(refusal);
    clearTimeout(limit);
    limit = setTimeout(fail, timeoutMs, "body read stalled").unref();
    const chunks: Buffer[] = [];
    let total = 0;
    response.on("data", (chunk) => {
      total += chunk.length;
      if (total > maxBytes) return fail(`body ${total} exceeds cap ${maxBytes}`);
      chunks.push(chunk);
      limit.refresh();
    });
    response.on("end", () => resolve(Buffer.concat(chunks)));
  });
  request.end();

  try {
    return await unlessAborted(body, signal);
  } catch (error) {
    request.abort();
    throw error;
  } finally {
    clearTimeout(limit);
  }
}

function whyUnwanted({ statusCode, headers }: Electron.IncomingMessage, maxBytes: number): string | null {
  if (statusCode < 200 || statusCode > 299) return `HTTP ${statusCode}`;
  const declared = Number(headers["content-length"]);
  if (declared > maxBytes) return `content-length ${declared} exceeds cap ${maxBytes}`;
  return statusCode === 204 || statusCode === 205 ? "no response body" : null;
}

function isHttps(url: string): boolean {
  return /^https:\/\//i.test(url);
}

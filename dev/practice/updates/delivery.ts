/*
 * Turns a file into an HTTP response, whole or spoiled in the way that is asked for. Cases that
 * leave the switch by a break, like a call without trouble, end in the whole file at the bottom;
 * the others return their own response.
 */
import { once } from "node:events";
import { setTimeout as pause } from "node:timers/promises";

/** How the way from the server to the workstation goes wrong. */
export type DeliveryTrouble =
  | "is not found"
  | "never answers"
  | "stops in mid-body"
  | "breaks off"
  | "is endless"
  | "redirects once"
  | "redirects to HTTP"
  | "redirects in a circle";

/** Answers with a file, well or in one of the ways above. */
export async function deliver(request: Request, file: Uint8Array, trouble?: DeliveryTrouble): Promise<Response> {
  const url = new URL(request.url);
  const half = file.subarray(0, file.length / 2);
  // Half a body is sent with this length too: of 100 bytes promised, 50 arrive.
  const whole = { headers: { "content-length": String(file.length) } };
  const streamed = (chunks: AsyncIterable<Uint8Array>, init?: ResponseInit) =>
    new Response(chunks as unknown as BodyInit, init);

  async function* halfThen(end: () => Promise<unknown>) {
    yield half;
    await end();
    // Throwing makes the stream fail; a plain return would end it as if the body were complete.
    throw new Error("broken off, as asked");
  }
  async function* endless() {
    while (!request.signal.aborted) yield new Uint8Array(1 << 16).fill(32);
  }

  switch (trouble) {
    case "is not found":
      return new Response("Not found", { status: 404 });
    case "never answers":
      await once(request.signal, "abort");
      break;
    case "stops in mid-body":
      return streamed(
        halfThen(() => once(request.signal, "abort")),
        whole,
      );
    case "breaks off":
      return streamed(
        halfThen(() => pause(50)),
        whole,
      );
    case "is endless":
      return streamed(endless());
    case "redirects once":
      // The new address has a query, so the second request skips this redirect and gets the file.
      if (!url.search) return Response.redirect(`https://127.0.0.1:${url.port}${url.pathname}?moved`);
      break;
    case "redirects to HTTP":
      return Response.redirect(url.href.replace("https:", "http:"));
    case "redirects in a circle":
      return Response.redirect(url);
  }
  return new Response(new Uint8Array(file), whole);
}

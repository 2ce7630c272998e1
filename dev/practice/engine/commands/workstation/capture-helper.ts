import { createInterface } from "node:readline";
import { setTimeout as sleep } from "node:timers/promises";
import type { Call } from "../../call.ts";
import type { Engine } from "../../Engine.ts";
import { type Photograph, photograph } from "../../pms/desk.ts";
import { plainJpeg } from "../../pms/plainJpeg.ts";

export const call: Call = { isCamera: true };

interface Request {
  id?: number;
  op: "filter" | "capture" | "ping" | "quit";
  rect: [left: number, top: number, right: number, bottom: number];
  exclude: number[];
  backdrop: number;
}

/** The engine's screen camera: a request a line on its standard input, frames on its output, until it is told to quit. */
export default async function captureHelper({ wishes: { camera: { shows, trouble } = {} } }: Engine): Promise<never> {
  // Made before its hello: a busy machine takes longer for it than a frame may.
  const plain = shows && plainJpeg(shows === "nothing" ? 0 : 40);

  async function send(header: object, payload: Buffer = Buffer.alloc(0)): Promise<void> {
    const text = Buffer.from(JSON.stringify(header));
    const lengths = Buffer.from(new Uint32Array([text.length, payload.length]).buffer);
    const frame = Buffer.concat([Buffer.from("CVC1"), lengths, text, payload]);
    const dies = trouble === "dies in a frame" && payload.length > 0;
    const cuts = dies || trouble === "splits its frames" ? [2, 9, frame.length - 3, frame.length] : [frame.length];
    for (const [index, cut] of cuts.entries()) {
      if (dies && cut === frame.length) process.exit(1);
      await new Promise((written) => process.stdout.write(frame.subarray(cuts[index - 1] ?? 0, cut), written));
      if (cuts.length > 1) await sleep(2);
    }
  }

  async function film({
    rect: [x, y],
    exclude,
    backdrop,
  }: Pick<Request, "rect" | "exclude" | "backdrop">): Promise<Photograph | null> {
    const seen = await photograph({ at: { x, y }, longestSide: backdrop, without: exclude });
    if (!plain) return seen;
    return {
      jpeg: plain,
      area: seen?.area ?? { x: 0, y: 0, width: 1920, height: 1080 },
    };
  }

  let latest: Photograph | null | undefined;
  let filming = false;

  /** On a busy machine the desk takes longer than a frame may, so a request gets what was filmed for an earlier one. */
  function filmMeanwhile(request: Request): void {
    if (filming) return;
    filming = true;
    void film(request).then((picture) => {
      latest = picture;
      filming = false;
    });
  }

  async function capture(request: Request): Promise<void> {
    const { id, backdrop } = request;
    const startedAt = performance.now();
    if (trouble === "is slow") await sleep(1500);
    filmMeanwhile(request);
    const picture = latest;
    if (picture === undefined) return send({ op: "capture", id, ok: true, fresh: true });
    if (!picture) return send({ op: "capture", id, ok: false, error: "no screen" });
    const { x, y, width, height } = picture.area;
    const [w, h] = [width, height].map((side) => Math.round(side * Math.min(1, backdrop / Math.max(width, height))));
    await send({ op: "capture", id, ok: true, fresh: false, ms: performance.now() - startedAt });
    await send({ op: "backdrop", id, rect: [x, y, x + width, y + height], w, h }, picture.jpeg);
  }

  // Asking the desk for the first time holds this process up for longer than a frame may take.
  await photograph({ longestSide: 1280 });
  if (trouble !== "is silent") await send({ op: "hello", ok: true, v: 1, dpi: 2 });
  for await (const line of createInterface(process.stdin)) {
    const request: Request = JSON.parse(line);
    if (request.op === "quit") break;
    if (request.op === "capture") await capture(request);
    else await send({ op: request.op === "ping" ? "pong" : request.op, id: request.id, ok: true });
  }
  if (trouble === "ignores quit") await sleep(60_000);
  process.exit(0);
}

// What the engine's capture helper says: frames of "CVC1", two lengths, a JSON header and a payload.
import type { Rect } from "../../../../shared/chrome/chromeGeometry.ts";
import { parseJsonObject } from "../../../../shared/json.ts";
import { isJpeg } from "../pictures.ts";

export const FRAME_MAGIC = "CVC1";
export const FRAME_PREFIX_BYTES = 12;
const MAX_HEADER_BYTES = 64 * 1024;
const MAX_PAYLOAD_BYTES = 32 * 1024 * 1024;

/** In physical screen pixels. */
type Edges = [left: number, top: number, right: number, bottom: number];

export interface CaptureTarget {
  rect: Edges;
  /** The handles of the windows to leave out. */
  exclude: number[];
}

export interface HelperFrame {
  header: Record<string, unknown>;
  payload: Buffer;
}

export interface LiveFrame {
  jpeg: Buffer;
  monitor: Edges;
  width: number;
  height: number;
  /** Rises for the whole process. */
  seq: number;
}

export class HelperProtocolError extends Error {
  override readonly name = "HelperProtocolError";
  readonly slug: "bad-magic" | "oversize" | "bad-header";

  constructor(slug: HelperProtocolError["slug"]) {
    super(slug);
    this.slug = slug;
  }
}

export class HelperFrameParser {
  #chunks: Buffer[] = [];
  #pending = 0;
  /** Nothing is joined before so many bytes are there: a picture comes in many chunks. */
  #needed = FRAME_PREFIX_BYTES;

  /** The frames that this chunk completes. */
  push(chunk: Buffer): HelperFrame[] {
    this.#chunks.push(chunk);
    this.#pending += chunk.length;
    const frames: HelperFrame[] = [];
    while (this.#pending >= this.#needed) {
      const bytes = Buffer.concat(this.#chunks);
      const { payloadAt, end } = measure(bytes);
      this.#needed = end;
      if (bytes.length < end) break;
      const header = parseHeader(bytes.toString("utf8", FRAME_PREFIX_BYTES, payloadAt));
      frames.push({ header, payload: bytes.subarray(payloadAt, end) });
      this.#chunks = [bytes.subarray(end)];
      this.#pending -= end;
      this.#needed = FRAME_PREFIX_BYTES;
    }
    return frames;
  }
}

/** The picture of a "backdrop" frame; null when it is none. */
export function pictureOf({ header: { rect, w, h }, payload: jpeg }: HelperFrame): Omit<LiveFrame, "seq"> | null {
  const monitor = asRect(rect);
  const hasSize = typeof w === "number" && typeof h === "number" && w > 0 && h > 0;
  return monitor && hasSize && isJpeg(jpeg) ? { jpeg, monitor, width: w, height: h } : null;
}

/** A reason as the counters take it: 1 to 40 of a-z, 0-9 and "-". */
export function slugOf(raw: unknown, fallback = "unknown"): string {
  const text = typeof raw === "object" ? "" : String(raw ?? "");
  return (
    text
      .toLowerCase()
      .replace(/[^a-z0-9-]+/g, "-")
      .replace(/^-+|-+$/g, "")
      .slice(0, 40) || fallback
  );
}

export function rectOfEdges([left, top, right, bottom]: Edges): Rect {
  return { x: left, y: top, width: right - left, height: bottom - top };
}

/** Within the pixel that scaling rounds away. */
export function sameEdges(edges: Edges, { x, y, width, height }: Rect): boolean {
  return [x, y, x + width, y + height].every((edge, at) => Math.abs(edge - Number(edges[at])) <= 1);
}

export function asRect(raw: unknown): Edges | null {
  if (!Array.isArray(raw) || raw.length !== 4 || !raw.every(Number.isFinite)) return null;
  const edges = raw.map(Math.round) as Edges;
  return edges[2] > edges[0] && edges[3] > edges[1] ? edges : null;
}

function measure(bytes: Buffer): { payloadAt: number; end: number } {
  if (bytes.toString("latin1", 0, 4) !== FRAME_MAGIC) throw new HelperProtocolError("bad-magic");
  const [header, payload] = [bytes.readUInt32LE(4), bytes.readUInt32LE(8)];
  if (header > MAX_HEADER_BYTES || payload > MAX_PAYLOAD_BYTES) throw new HelperProtocolError("oversize");
  return { payloadAt: FRAME_PREFIX_BYTES + header, end: FRAME_PREFIX_BYTES + header + payload };
}

function parseHeader(text: string): HelperFrame["header"] {
  const header = parseJsonObject(text);
  if (!header) throw new HelperProtocolError("bad-header");
  return header;
}

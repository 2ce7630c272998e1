import { randomUUID } from "node:crypto";
import { once } from "node:events";
import type { IncomingMessage } from "node:http";
import type { Duplex } from "node:stream";
import { type WebSocket, WebSocketServer } from "ws";
import type { Practice, ServerArea } from "./route.ts";

export type SpeechTrouble = "gives no grant" | "refuses" | "drops" | "stalls" | "sends nonsense";

/** It recognises nothing. Whatever makes a sound is taken to say this, a sentence every two seconds. */
export const SENTENCES = ["First I open the recall list.", "Then I pick the patient.", "And I save the letter."];

/** Half a second of silence is smaller, and half a second of a voice far larger. */
const SOUND_BYTES = 1500;
const SLICES_A_SENTENCE = 4;
/** In a recording of this size it hears them all. */
export const ALL_SENTENCES_BYTES = SENTENCES.length * SLICES_A_SENTENCE * SOUND_BYTES;

/** The speech service, and the web app's route that grants a way into it. */
export class SpeechService implements ServerArea {
  trouble: SpeechTrouble | null = null;
  /** What lets a caller in, as "<scheme> <credential>". */
  readonly credentials = new Set<string>();
  /** Every whole recording that was let in. */
  readonly recordings: { query: string; authorization: string; type: string | null; audio: Buffer }[] = [];
  /** Every stream that was let in: its slices of audio, and what it said in words. */
  readonly streams: { query: string; slices: Buffer[]; texts: string[]; closed: boolean }[] = [];
  readonly buildSettings;
  readonly #sockets = new WebSocketServer({ noServer: true });

  constructor({ origin }: Practice) {
    this.buildSettings = { speechOrigin: origin, speechStreamOrigin: origin.replace("http", "ws") };
  }

  routes = {
    "GET /api/deepgram-token": ({ headers }: Request) => {
      if (!headers.get("authorization")?.startsWith("Bearer ")) return new Response(null, { status: 401 });
      if (this.trouble === "gives no grant") return new Response(null, { status: 503 });
      const token = `grant-${randomUUID()}`;
      this.credentials.add(`Bearer ${token}`);
      return Response.json({ token, authScheme: "bearer" });
    },
    "POST /v1/listen": (request: Request) => this.#transcribe(request),
    "POST /practice/speech-trouble": async (request: Request) => {
      this.trouble = (await request.json()) as SpeechTrouble | null;
      return Response.json(this.trouble);
    },
  };

  upgrade(incoming: IncomingMessage, line: Duplex, head: Buffer): void {
    const { pathname, search } = new URL(incoming.url ?? "", "ws://speech");
    const [scheme, credential] = incoming.headers["sec-websocket-protocol"]?.split(/,\s*/) ?? [];
    const authorization = `${{ bearer: "Bearer", token: "Token" }[scheme ?? ""]} ${credential}`;
    if (pathname !== "/v1/listen" || !this.#letsIn(authorization)) line.end("HTTP/1.1 401 Unauthorized\r\n\r\n");
    else this.#sockets.handleUpgrade(incoming, line, head, (socket) => this.#caption(socket, search));
  }

  hangUp(): void {
    for (const socket of this.#sockets.clients) socket.terminate();
  }

  #letsIn(authorization: string): boolean {
    return this.trouble !== "refuses" && this.credentials.has(authorization);
  }

  async #transcribe(request: Request): Promise<Response> {
    const authorization = request.headers.get("authorization") ?? "";
    if (!this.#letsIn(authorization)) return new Response(null, { status: 401 });
    const audio = Buffer.from(await request.arrayBuffer());
    const type = request.headers.get("content-type");
    this.recordings.push({ query: new URL(request.url).search, authorization, type, audio });
    if (this.trouble === "stalls") await once(request.signal, "abort");
    if (this.trouble === "sends nonsense") return new Response("<html>");
    const heard = SENTENCES.slice(0, Math.floor(audio.length / (SOUND_BYTES * SLICES_A_SENTENCE)));
    const utterances = heard.map((transcript, n) => ({ start: 2 * n, end: 2 * n + 1.5, transcript }));
    return Response.json({ results: { utterances } });
  }

  #caption(socket: WebSocket, query: string): void {
    const stream: SpeechService["streams"][number] = { query, slices: [], texts: [], closed: false };
    let sounds = 0;
    this.streams.push(stream);
    socket.on("error", () => {});
    socket.on("close", () => Object.assign(stream, { closed: true }));
    socket.on("message", (data: Buffer, isAudio) => {
      if (!isAudio) return stream.texts.push(String(data));
      stream.slices.push(data);
      if (this.trouble === "drops") socket.terminate();
      else if (this.trouble === "sends nonsense")
        for (const text of ["{", "null", '{"type":"Results"}']) socket.send(text);
      else if (this.trouble !== "stalls" && data.length > SOUND_BYTES) socket.send(captionOf(sounds++));
    });
  }
}

/** A sentence grows with each slice, and is final with its last. */
function captionOf(slice: number): string {
  const n = Math.floor(slice / SLICES_A_SENTENCE);
  const share = ((slice % SLICES_A_SENTENCE) + 1) / SLICES_A_SENTENCE;
  const words = SENTENCES[n % SENTENCES.length]?.split(" ") ?? [];
  const transcript = words.slice(0, Math.ceil(words.length * share)).join(" ");
  return JSON.stringify({
    type: "Results",
    is_final: share === 1,
    start: 2 * n,
    channel: { alternatives: [{ transcript }] },
  });
}

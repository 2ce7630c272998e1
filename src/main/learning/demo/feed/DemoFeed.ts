import { type DemoFeedEvent, demoFeedEventSchema } from "../../../../shared/channels/clinic/learning.ts";
import { IPC } from "../../../../shared/channels/index.ts";
import type { NarrationCaption } from "../../../../shared/narration.ts";
import { broadcast } from "../../../webApp/broadcast.ts";
import type { Fields } from "../../engineValues.ts";
import { clampTranscript, parseDemoEventLine } from "./items.ts";

const DEMO_FEED_RING_CAP = 200;
const DEMO_FEED_BATCH_MS = 100;

/** What one demo picks up. The pages get each item at once; the overlay is repainted ten times a second at most. */
export class DemoFeed {
  captionsUnavailable = false;

  readonly #demoId: string;
  readonly #repaint: () => void;
  #recent: DemoFeedEvent[] = [];
  #captions = 0;
  #timer: NodeJS.Timeout | undefined;
  #closed = false;

  constructor(demoId: string, repaint: () => void) {
    this.#demoId = demoId;
    this.#repaint = repaint;
  }

  /** Oldest first. */
  snapshot(): DemoFeedEvent[] {
    return [...this.#recent];
  }

  pushInputFeed(line: Fields): void {
    const seen = parseDemoEventLine(line);
    if (seen) this.#pushFeed({ kind: "input", ...seen });
  }

  pushCaptionFeed(caption: NarrationCaption): void {
    const transcript = clampTranscript(caption);
    if (!transcript) return;
    this.#captions += 1;
    this.#pushFeed({ kind: "transcript", seq: this.#captions, transcript });
  }

  noteCaptionsUnavailable(): void {
    if (this.#closed) return;
    this.captionsUnavailable = true;
    this.#repaintSoon();
  }

  /** The recording is over: nothing more is taken or painted. What it holds can still be read. */
  close(): void {
    this.#closed = true;
    clearTimeout(this.#timer);
  }

  #pushFeed(item: Omit<DemoFeedEvent, "demoId" | "atMs">): void {
    const { data: event } = demoFeedEventSchema.safeParse({ demoId: this.#demoId, atMs: Date.now(), ...item });
    if (this.#closed || !event) return;
    this.#recent = [...this.#recent, event].slice(-DEMO_FEED_RING_CAP);
    broadcast(IPC.EVENT_DEMO_FEED, event, { ephemeral: true });
    this.#repaintSoon();
  }

  #repaintSoon(): void {
    this.#timer ??= setTimeout(() => {
      this.#timer = undefined;
      this.#repaint();
    }, DEMO_FEED_BATCH_MS).unref();
  }
}

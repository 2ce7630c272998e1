// Which of the capture helper's pictures are handed on: none that repeats, none that is blank, and none while they
// don't show what is really on the screen.

import type { FrameVerdict } from "../../../../shared/chrome/frameMatch.ts";
import { withTimeout } from "../../../base/time/timing.ts";
import type { LiveFrame } from "./helperProtocol.ts";

export const LIVE_BACKDROP_RESEND_MS = 1000;
export const LIVE_BACKDROP_BLANK_LIMIT = 3;
export const LIVE_BACKDROP_VERIFY_MS = 3000;
export const LIVE_BACKDROP_RECHECK_MS = 700;
export const LIVE_BACKDROP_MISMATCH_LIMIT = 2;
export const LIVE_BACKDROP_HOLD_MAX_MS = 6000;
export const LIVE_BACKDROP_VERIFY_TIMEOUT_MS = 1500;

export interface PictureTaker {
  /** Whether the picture was taken. */
  deliver(frame: LiveFrame): boolean;
  /** Without it no picture is blank. */
  isBlank?(jpeg: Buffer): boolean;
  /** Without it no picture is held back. */
  verify?(frame: LiveFrame): FrameVerdict | Promise<FrameVerdict>;
  resendMs?: number;
  verifyMs?: number;
  recheckMs?: number;
  holdMaxMs?: number;
  verifyTimeoutMs?: number;
}

let picturesOffered = 0;

export class PictureGate {
  readonly counts = { sent: 0, same: 0, blank: 0, verified: 0, mismatch: 0 };

  readonly #taker: PictureTaker;
  readonly #giveUp: (reason: string) => void;
  #closed = false;
  #lastSent: { jpeg: Buffer; atMs: number } | null = null;
  #lastBlank: Buffer | null = null;
  #blankRun = 0;

  #verdict: FrameVerdict | null = null;
  #verdictAtMs = 0;
  #mismatchRun = 0;
  #checking = false;
  #recheck: NodeJS.Timeout | undefined;
  #held: LiveFrame | null = null;
  #heldSinceMs: number | null = null;
  #lastOffered: LiveFrame | null = null;

  constructor(taker: PictureTaker, giveUp: (reason: string) => void) {
    this.#taker = taker;
    this.#giveUp = giveUp;
  }

  take(picture: Omit<LiveFrame, "seq">): void {
    const { resendMs = LIVE_BACKDROP_RESEND_MS } = this.#taker;
    const repeats = this.#lastSent?.jpeg.equals(picture.jpeg) ?? false;
    const blank = !repeats && this.#looksBlank(picture.jpeg);
    this.#blankRun = blank ? this.#blankRun + 1 : 0;
    if (blank) {
      this.counts.blank += 1;
      if (this.#blankRun >= LIVE_BACKDROP_BLANK_LIMIT && this.counts.sent === 0) this.#giveUp("blank-frame");
    } else if (repeats && performance.now() - Number(this.#lastSent?.atMs) < resendMs) {
      this.counts.same += 1;
    } else {
      picturesOffered += 1;
      this.#offer({ ...picture, seq: picturesOffered });
    }
  }

  close(): void {
    this.#closed = true;
    clearTimeout(this.#recheck);
  }

  #looksBlank(jpeg: Buffer): boolean {
    const blank = this.#lastBlank?.equals(jpeg) || holds(() => this.#taker.isBlank?.(jpeg) === true);
    this.#lastBlank = blank ? jpeg : null;
    return blank;
  }

  #offer(frame: LiveFrame): void {
    const { verify, verifyMs = LIVE_BACKDROP_VERIFY_MS } = this.#taker;
    this.#lastOffered = frame;
    if (!verify || this.#verdict === "match" || this.#verdict === "unknown") {
      this.#handOn(frame);
      if (!this.#recheck && performance.now() - this.#verdictAtMs >= verifyMs) void this.#check(frame);
      return;
    }
    this.#held = frame;
    this.#heldSinceMs ??= performance.now();
    if (this.#verdict === null) void this.#check(frame);
    else this.#keepHolding();
  }

  async #check(frame: LiveFrame): Promise<void> {
    const { verify, verifyTimeoutMs = LIVE_BACKDROP_VERIFY_TIMEOUT_MS } = this.#taker;
    if (!verify || this.#checking || this.#closed) return;
    this.#checking = true;
    const asking = withTimeout((async () => verify(frame))(), verifyTimeoutMs, "no verdict");
    const verdict = await asking.catch(() => "unknown" as const);
    this.#checking = false;
    if (!this.#closed) this.#onVerdict(verdict);
  }

  /** Once a mismatch was seen, only a match lets pictures through again. */
  #onVerdict(verdict: FrameVerdict): void {
    this.#verdictAtMs = performance.now();
    if (verdict !== "unknown") this.counts.verified += 1;
    if (verdict === "mismatch") {
      this.counts.mismatch += 1;
      this.#mismatchRun += 1;
      this.#verdict = verdict;
      this.#heldSinceMs ??= performance.now();
      if (this.#mismatchRun >= LIVE_BACKDROP_MISMATCH_LIMIT) this.#giveUp("screen-mismatch");
      else this.#scheduleRecheck();
    } else if (verdict === "match" || this.#verdict === null) {
      const held = this.#held;
      this.#verdict = verdict;
      this.#mismatchRun = 0;
      this.#held = null;
      this.#heldSinceMs = null;
      if (held) this.#handOn(held);
    } else if (this.#verdict === "mismatch") {
      this.#keepHolding();
    }
  }

  #keepHolding(): void {
    const { holdMaxMs = LIVE_BACKDROP_HOLD_MAX_MS } = this.#taker;
    if (performance.now() - Number(this.#heldSinceMs) >= holdMaxMs) this.#giveUp("screen-mismatch");
    else this.#scheduleRecheck();
  }

  #scheduleRecheck(): void {
    const { recheckMs = LIVE_BACKDROP_RECHECK_MS } = this.#taker;
    const waitMs = Math.max(0, this.#verdictAtMs + recheckMs - performance.now());
    this.#recheck ??= setTimeout(() => {
      this.#recheck = undefined;
      if (this.#lastOffered) void this.#check(this.#lastOffered);
    }, waitMs);
  }

  #handOn(frame: LiveFrame): void {
    if (!holds(() => this.#taker.deliver(frame)) || this.#closed) return;
    this.counts.sent += 1;
    this.#lastSent = { jpeg: frame.jpeg, atMs: performance.now() };
  }
}

/** What goes wrong with one picture costs that picture only. */
function holds(ask: () => boolean): boolean {
  try {
    return ask();
  } catch {
    return false;
  }
}

// One session with the capture helper, from its hello to its end: one request at a time, at a steady pace. It knows
// nothing of windows or pages.
import type { ChildProcess } from "node:child_process";
import { CUAUnavailableError } from "../../../engine/errors.ts";
import { nativeWindowAvailable } from "../../../platform/desktop.ts";
import { killProcessTree } from "../../../platform/processes.ts";
import {
  type CaptureTarget,
  type HelperFrame,
  HelperFrameParser,
  HelperProtocolError,
  pictureOf,
  slugOf,
} from "./helperProtocol.ts";
import { PictureGate, type PictureTaker } from "./PictureGate.ts";

export const LIVE_BACKDROP_FPS = 8;
export const LIVE_BACKDROP_MAX_SIDE = 1280;
export const LIVE_BACKDROP_FRAME_TIMEOUT_MS = 1000;
export const LIVE_BACKDROP_HELLO_TIMEOUT_MS = 15_000;
export const LIVE_BACKDROP_FILTER_TIMEOUT_MS = 3000;
/**
 * Floor for the picture size that is asked for: a smaller maxSide is raised to this.
 */
const MIN_SIDE = 64;
const QUIT_GRACE_MS = 300;

export interface LiveBackdropOptions extends PictureTaker {
  spawn(): ChildProcess;
  /** Asked before every request; null once there is nothing to film for. */
  target(): CaptureTarget | null;
  /** Called once, and never before the start has returned. */
  onEnd?(summary: LiveBackdropSummary): void;
  fps?: number;
  /** Of the pictures, in pixels. */
  maxSide?: number;
  frameTimeoutMs?: number;
  helloTimeoutMs?: number;
  filterTimeoutMs?: number;
}

export interface LiveBackdropSession {
  stop(why?: string): void;
  readonly running: boolean;
  /** Pictures handed on so far. */
  readonly sent: number;
}

export type LiveBackdropSummary = PictureGate["counts"] & {
  /**
   * Pictures received from the helper, including those that were not handed to the gate.
   */
  frames: number;
  /** From a request to its pong. */
  meanMs: number | null;
  /**
   * Mean of the times that the helper itself put in its capture replies; null when it gave none.
   */
  helperMs: number | null;
  /**
   * Finished requests per second since the first capture was asked for; 0 when none finished.
   */
  fps: number;
  helloMs: number | null;
  ended: string;
  /** Why the session gave up; null for an ordinary end. */
  fallback: string | null;
};

export function startLiveBackdrop(options: LiveBackdropOptions): LiveBackdropSession {
  return new Session(options);
}

/**
 * The phase goes from hello to filter, then back and forth between inflight and idle, and can
 * become ended from anywhere. Each reply or timer moves it on, and one timer serves all phases, so
 * starting the next wait cancels the limit of the last.
 */
class Session implements LiveBackdropSession {
  readonly #options: LiveBackdropOptions;
  readonly #gate: PictureGate;
  readonly #parser = new HelperFrameParser();
  readonly #spawnedAtMs = performance.now();
  #child: ChildProcess | null = null;
  #phase: "hello" | "filter" | "idle" | "inflight" | "ended" = "hello";
  /** The time limit of the phase, or the wait for the next request. */
  #timer: NodeJS.Timeout | undefined;
  /**
   * Raised before each filter or capture request. A capture and its ping share one number, and
   * replies with another number are dropped.
   */
  #id = 0;
  #request: { atMs: number; fresh?: boolean; helperMs?: number; picture?: HelperFrame } = { atMs: 0 };
  /**
   * When the current request was due, which may be earlier than when it was sent. The next slot is
   * counted from here, so small delays don't add up.
   */
  #plannedAtMs = 0;
  #firstRequestAtMs: number | null = null;
  #helloMs: number | null = null;
  #frames = 0;
  readonly #roundTrips = { count: 0, sum: 0 };
  readonly #helperTimes = { count: 0, sum: 0 };

  constructor(options: LiveBackdropOptions) {
    this.#options = options;
    this.#gate = new PictureGate(options, (reason) => this.#fail(reason));
    const refusal = nativeWindowAvailable() ? this.#spawn() : "unsupported-platform";
    // A refusal goes through a timer of 0 ms instead of ending at once, because onEnd must not be
    // called before the caller holds the session.
    if (refusal) this.#limit(0, refusal);
    else this.#limit(options.helloTimeoutMs ?? LIVE_BACKDROP_HELLO_TIMEOUT_MS, "hello-timeout");
  }

  get running(): boolean {
    return this.#phase !== "ended";
  }

  get sent(): number {
    return this.#gate.counts.sent;
  }

  stop(why?: string): void {
    this.#end(slugOf(why, "closed"), null);
  }

  /** Answers why it couldn't. */
  #spawn(): string | null {
    try {
      this.#child = this.#options.spawn();
    } catch (error) {
      return error instanceof CUAUnavailableError ? "no-runtime" : "spawn-failed";
    }
    const child = this.#child;
    child.on("error", () => this.#fail(this.#phase === "hello" ? "spawn-failed" : "helper-error"));
    // The error listener has to be in place before this return: a child that could not start still
    // emits "error", and without a listener that would be thrown.
    if (!child.stdin || !child.stdout) return "spawn-failed";
    child.on("exit", () => this.#fail("helper-exit"));
    // The end of the output counts as an exit too. Whichever event comes first ends the session,
    // and the other finds it ended.
    child.stdout.on("end", () => this.#fail("helper-exit")).on("data", (chunk: Buffer) => this.#read(chunk));
    return null;
  }

  #read(chunk: Buffer): void {
    try {
      // One chunk may complete several frames or none. Whatever is thrown while a frame is
      // handled, not only by the parser, ends the session as a protocol failure.
      if (this.running) for (const frame of this.#parser.push(chunk)) this.#take(frame);
    } catch (error) {
      this.#fail(error instanceof HelperProtocolError ? `protocol-${error.slug}` : "protocol");
    }
  }

  #take(frame: HelperFrame): void {
    const { op, id } = frame.header;
    if (this.#phase === "hello") this.#takeHello(frame);
    else if (op === "error") this.#fail("protocol-error");
    else if (id !== this.#id) return;
    else if (this.#phase === "inflight") this.#takeReply(frame);
    else if (this.#phase === "filter" && op === "filter" && this.#isOk(frame)) this.#tick();
  }

  #takeHello(frame: HelperFrame): void {
    const { op, v, dpi } = frame.header;
    if (op !== "hello") this.#fail("protocol-no-hello");
    else if (!this.#isOk(frame)) return;
    else if (v !== 1) this.#fail("protocol-version");
    // Only a helper that knows each monitor's own scale speaks of physical pixels.
    else if (dpi !== 2) this.#fail("hello-dpi");
    else this.#askForFilter();
  }

  /**
   * The phase may be set only after #nextTarget has answered: with no target the session has ended
   * by then, and setting it would bring the session back to life.
   */
  #askForFilter(): void {
    this.#helloMs = Math.round(performance.now() - this.#spawnedAtMs);
    const target = this.#nextTarget();
    if (!target) return;
    this.#phase = "filter";
    this.#limit(this.#options.filterTimeoutMs ?? LIVE_BACKDROP_FILTER_TIMEOUT_MS, "filter-timeout");
    this.#ask({ id: this.#id, op: "filter", exclude: target.exclude });
  }

  #tick(): void {
    const target = this.#nextTarget();
    if (!target) return;
    const [id, atMs] = [this.#id, performance.now()];
    // The first capture starts both the steady plan and the clock for the fps in the summary.
    if (this.#firstRequestAtMs === null) this.#firstRequestAtMs = this.#plannedAtMs = atMs;
    this.#request = { atMs };
    this.#phase = "inflight";
    this.#limit(this.#options.frameTimeoutMs ?? LIVE_BACKDROP_FRAME_TIMEOUT_MS, "frame-timeout");
    const { rect, exclude } = target;
    const backdrop = Math.max(MIN_SIDE, Math.round(this.#options.maxSide ?? LIVE_BACKDROP_MAX_SIDE));
    // The ping is written behind the capture, and its answer closes the request. So a capture that
    // brings no picture is finished too, without waiting for the time limit.
    this.#ask({ id, op: "capture", rect, exclude, backdrop }, { id, op: "ping" });
  }

  #takeReply(frame: HelperFrame): void {
    const { op, fresh, ms } = frame.header;
    if (op === "capture" && this.#isOk(frame)) {
      this.#request.fresh = fresh === true;
      // A missing or odd time is left out of the mean instead of counting as zero.
      this.#request.helperMs = Number.isFinite(ms) ? Number(ms) : undefined;
    } else if (op === "backdrop") {
      this.#frames += 1;
      this.#request.picture = frame;
    } else if (op === "pong" || op === "ping") {
      this.#finishRequest();
    }
  }

  #finishRequest(): void {
    const { atMs, fresh, helperMs, picture } = this.#request;
    add(this.#roundTrips, performance.now() - atMs);
    if (helperMs !== undefined) add(this.#helperTimes, helperMs);
    // A picture whose capture reply said fresh is counted but not handed on.
    const usable = picture && !fresh && pictureOf(picture);
    if (usable) this.#gate.take(usable);
    // The gate holds a callback that ends the session, so this may be over by now. Going on would
    // set the phase back to idle and start another timer.
    if (!this.running) return;
    // Slots that a slow request has missed are not made up.
    const now = performance.now();
    // At 8 fps the slots are 125 ms apart. A request planned for 1000 and done at 1040 is followed
    // by one at 1125, after 85 ms; if it is done at 1300, the next starts at once and the plan
    // goes on from 1300.
    this.#plannedAtMs = Math.max(now, this.#plannedAtMs + 1000 / (this.#options.fps ?? LIVE_BACKDROP_FPS));
    this.#phase = "idle";
    this.#after(this.#plannedAtMs - now, () => this.#tick());
  }

  #nextTarget(): CaptureTarget | null {
    const target = this.#options.target();
    if (!target) this.stop("gone");
    this.#id += 1;
    // Asking for the target may itself have stopped the session, so a target alone is not enough.
    return this.running ? target : null;
  }

  #isOk({ header: { op, ok, error } }: HelperFrame): boolean {
    if (ok !== true) this.#fail(`${op}-${slugOf(error, "failed")}`);
    return ok === true;
  }

  /**
   * One JSON object a line, all in a single write. When the final quit finds the pipe closed, the
   * failure changes nothing, as the phase is already ended.
   */
  #ask(...requests: object[]): void {
    const input = this.#child?.stdin;
    if (input?.writable) input.write(requests.map((request) => `${JSON.stringify(request)}\n`).join(""));
    else this.#fail("helper-pipe");
  }

  /** When this process was held up itself, an answer that came in time is read first. */
  #limit(ms: number, reason: string): void {
    this.#after(ms, () => {
      // Output that is already waiting gets read before the immediate runs. If it moved the
      // session on, #timer is another object by then and the limit is void.
      const expired = this.#timer;
      setImmediate(() => this.#timer === expired && this.#fail(reason));
    });
  }

  #after(ms: number, call: () => void): void {
    clearTimeout(this.#timer);
    this.#timer = setTimeout(call, ms);
  }

  #fail(reason: string): void {
    this.#end("fallback", slugOf(reason));
  }

  #end(ended: string, fallback: string | null): void {
    if (!this.running) return;
    // Set before the rest, since the steps below can fail and come back here. The first end is the
    // one that is reported.
    this.#phase = "ended";
    clearTimeout(this.#timer);
    this.#gate.close();
    const child = this.#child;
    // An ordinary end asks the helper to quit and kills it only after a grace of 300 ms; a failed
    // session kills it at once.
    if (!fallback) this.#ask({ op: "quit" });
    child?.stdin?.end();
    if (child && fallback) killProcessTree(child);
    else if (child) setTimeout(killProcessTree, QUIT_GRACE_MS, child).unref();

    const seconds = (performance.now() - (this.#firstRequestAtMs ?? 0)) / 1000;
    this.#options.onEnd?.({
      ...this.#gate.counts,
      frames: this.#frames,
      meanMs: mean(this.#roundTrips),
      helperMs: mean(this.#helperTimes),
      fps: mean({ sum: this.#roundTrips.count, count: seconds }) ?? 0,
      helloMs: this.#helloMs,
      ended,
      fallback,
    });
  }
}

type Total = { count: number; sum: number };

function add(total: Total, ms: number): void {
  total.count += 1;
  total.sum += ms;
}

function mean({ count, sum }: Total): number | null {
  // Rounded to one decimal: a sum of 50 over 3 gives 16.7. Null instead of a division by zero.
  return count > 0 ? Math.round((sum / count) * 10) / 10 : null;
}

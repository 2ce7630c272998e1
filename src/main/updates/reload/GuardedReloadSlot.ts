/*
 * Holds at most one pending reload for the main window and carries it out once the gate lets it. A
 * request joins what is pending and starts a check, which asks the page, reads the signals and
 * then drops the reload, waits or reloads. Each wait sets the one timer that leads to the next
 * check. Checks never overlap, but requests, page loads and new documents can arrive while one
 * awaits the page, so a check compares the window and the document count from before its question
 * with those after it.
 */
import type { WebContents } from "electron";
import { log } from "../../base/log.ts";
import { leaveUnattended } from "../../webApp/unattended.ts";
import {
  ENGINE_IDLE_FLOOR_S,
  evaluateReloadGate,
  type ReloadSignals,
  type ReloadWaitDetail,
  reloadStuckDetail,
  reloadWaitReason,
  STUCK_GATE_ESCAPE_MS,
  WEB_IDLE_FLOOR_S,
} from "./gate.ts";
import { PendingReload, type PendingReloadView, type ReloadCause } from "./PendingReload.ts";
import { askPage, type PageAnswer, pageNote, parsePageAnswer, silentAfterAnswer } from "./pageAnswer.ts";

const RETRY_MS = 60_000;
const PAGE_LOAD_CHECK_DELAY_MS = 15_000;

export interface ReloadSlotDeps {
  mainPage(): WebContents | null;
  probeSignals(): ReloadSignals | null;
  msSinceResume(): number;
  /**
   * Said once for a pending reload, and again only if dropping its web part has made it younger.
   */
  reportStuck(ageMs: number, detail: ReloadWaitDetail): void;
}

export interface ReloadOptions {
  cause?: ReloadCause;
  idleFloorS?: number;
  deploymentId?: string | null;
}

/** A reload throws away what the page holds. So it waits here, and is tried once a minute, until that costs nothing. */
export class GuardedReloadSlot {
  readonly #deps: ReloadSlotDeps;
  #pending: PendingReload | null = null;
  #running: Promise<void> | null = null;
  #oneMoreRun = false;
  /**
   * Measured with `performance.now()`, so a change of the computer's clock doesn't shift it.
   */
  #retry: { timer: NodeJS.Timeout; dueAtMs: number } | null = null;
  #lastWaitLine = "";
  /** The page whose present document has answered. */
  #answered: WebContents | null = null;
  #silentSinceMs: number | null = null;
  /**
   * Lets a check notice that a document changed while it waited for the answer.
   */
  #documents = 0;
  /**
   * Kept from one pending reload to the next, since the microphone may have been in use before a
   * reload was asked for.
   */
  #micSeenAtMs: number | null = null;

  constructor(deps: ReloadSlotDeps) {
    this.#deps = deps;
  }

  /** `logLine` is said when the reload happens, under the tag of its cause. */
  schedule(logLine: string, { cause = "engine", idleFloorS, deploymentId = null }: ReloadOptions = {}): Promise<void> {
    // Nobody asks the page while nothing is pending, so an older silence must not count for this
    // reload.
    if (!this.#pending) this.#silentSinceMs = null;
    this.#pending ??= new PendingReload();
    // When both causes wait, the smaller floor holds: a web request at 900 s joined by an engine
    // request at 120 s needs 120 s.
    idleFloorS ??= cause === "web" ? WEB_IDLE_FLOOR_S : ENGINE_IDLE_FLOOR_S;
    this.#pending.add(cause, { logLine, idleFloorS, deploymentId });
    // The promise stands for a check, not for the reload, which may come hours later.
    return this.check();
  }

  pending(): PendingReloadView | null {
    return this.#pending?.view ?? null;
  }

  /** The page that has just loaded may be the new deployment already. */
  rendererLoaded(): void {
    if (this.#pending?.web) this.#checkIn(PAGE_LOAD_CHECK_DELAY_MS);
  }

  documentChanged(page: WebContents): void {
    this.#documents += 1;
    // The new document has not answered yet, so its silence must not pass for that of a page that
    // had.
    if (page !== this.#answered) return;
    this.#answered = null;
    this.#silentSinceMs = null;
  }

  /** One check at a time: a call during one asks for another after it. */
  check(): Promise<void> {
    // Several calls during one check lead to a single further one.
    this.#oneMoreRun = this.#running !== null;
    this.#running ??= this.#checkOnce()
      .catch((error) => {
        log(this.#pending?.tag ?? "cua-update", `reload check failed: ${error?.name || "Error"}`);
        // An error keeps the request, which is tried again in a minute.
        if (this.#pending) this.#checkIn(RETRY_MS);
      })
      .finally(() => {
        // Cleared before the next call, which would otherwise just get the finished promise back.
        this.#running = null;
        if (this.#oneMoreRun && this.#pending) void this.check();
      });
    return this.#running;
  }

  async #checkOnce(): Promise<void> {
    // This check takes the place of the planned one. A timer left standing would also keep
    // `#checkIn` from setting a later one.
    clearTimeout(this.#retry?.timer);
    this.#retry = null;
    const pending = this.#pending;
    if (!pending) return;
    const page = this.#deps.mainPage();
    if (!page) return this.#end(pending.tag, "pending reload dropped: no window");

    const documents = this.#documents;
    const { raw, timedOut } = await askPage(page);
    // The answer came from a window that is no longer the main one and says nothing about the new
    // one.
    if (this.#deps.mainPage() !== page) return this.#wait(pending, "window-changed", "new window asked next");
    const answer = this.#withSilence(parsePageAnswer(raw), page, documents === this.#documents);
    const note = pageNote(answer, timedOut);

    // Only the web part is settled by this; a new engine still needs the reload.
    if (answer.deploymentId && answer.deploymentId === pending.web?.deploymentId) {
      const runs = `the window already runs web deployment ${answer.deploymentId}`;
      if (!pending.engine) return this.#end("web-refresh", `pending reload cancelled: ${runs}`);
      pending.dropWeb();
      this.#lastWaitLine = "";
      log("web-refresh", `web reload cancelled: ${runs}; the engine reload still waits`);
    }

    const ageMs = performance.now() - pending.sinceMs;
    const signals = this.#signals();
    // Without signals there is no decision, and that counts as waiting.
    const decision = signals && evaluateReloadGate(signals, pending.idleFloorS, ageMs, answer);
    const detail = reloadStuckDetail(reloadWaitReason(signals, answer), answer);
    if (!decision?.reload) pending.lastWait = detail;
    // This may be the very check that lets the reload through. The report then names the last
    // wait, not the present state.
    if (ageMs >= STUCK_GATE_ESCAPE_MS && !pending.stuckReported) {
      pending.stuckReported = true;
      this.#deps.reportStuck(ageMs, pending.lastWait ?? detail);
    }
    if (!decision?.reload) return this.#wait(pending, detail.wait, note);

    if (await this.#reload(page, pending)) {
      const { tag, logLine } = pending.announcement;
      this.#lastWaitLine = "";
      return log(tag, `${logLine}${decision.escaped ? " [stuck-gate escape]" : ""} (${note})`);
    }
    // Asked afresh, because a visit may have begun since the gate let the reload pass.
    const wait = this.#pageWorks() ? reloadWaitReason(this.#signals(), answer) : "page-refused";
    pending.lastWait = reloadStuckDetail(wait, answer);
    this.#wait(pending, wait, note);
  }

  /** What is asked for meanwhile needs a reload of its own, unless the page refuses this one. */
  async #reload(page: WebContents, pending: PendingReload): Promise<boolean> {
    // Emptied first, so that a request made during the reload gets a `PendingReload` of its own
    // and outlives this one.
    this.#pending = null;
    const reload = () => page.reload();
    // An error counts as done, and the request isn't put back.
    if (await leaveUnattended(page, reload, () => this.#pageWorks()).catch(() => true)) return true;
    // The older object takes in the newer, so the wait keeps its age and its report isn't
    // repeated.
    if (this.#pending) pending.absorb(this.#pending);
    this.#pending = pending;
    return false;
  }

  /** A page goes on working until its server has answered the reload, and a visit may begin in that time. */
  #pageWorks(): boolean {
    const signals = this.#signals();
    return signals !== null && (signals.rendererRecording || signals.pageBusyClaim || signals.roomStartInFlight);
  }

  #withSilence(answer: PageAnswer, page: WebContents, isSameDocument: boolean): PageAnswer {
    if (answer.answered) {
      // If the document changed meanwhile, the answer may be the old one's and proves nothing
      // about the new.
      if (isSameDocument) this.#answered = page;
      this.#silentSinceMs = null;
    }
    if (answer.answered || page !== this.#answered) return answer;
    // Silence runs from the first check without an answer: that one passes on about 0 ms, the
    // next, a minute later, about 60,000.
    this.#silentSinceMs ??= Date.now();
    return silentAfterAnswer(answer, true, Date.now() - this.#silentSinceMs);
  }

  /** A page that crashes or navigates takes its claim with it, so the slot remembers what it has seen itself. */
  #signals(): ReloadSignals | null {
    const signals = this.#deps.probeSignals();
    if (!signals) return null;
    const now = Date.now();
    if (signals.rendererRecording || signals.roomStartInFlight) this.#micSeenAtMs = now;
    if (this.#micSeenAtMs !== null) {
      // The more recent sighting wins: 10 minutes ago by the slot and 12 by the probe gives 10.
      // Null counts as infinitely long ago.
      signals.micReleasedAgoMs = Math.min(now - this.#micSeenAtMs, signals.micReleasedAgoMs ?? Infinity);
    }
    return { ...signals, resumedAgoMs: this.#deps.msSinceResume() };
  }

  #wait({ tag }: PendingReload, reason: string, note: string): void {
    const line = `reload waits: ${reason} (${note})`;
    // The same reason minute after minute is logged once.
    if (tag + line !== this.#lastWaitLine) log(tag, line);
    this.#lastWaitLine = tag + line;
    this.#checkIn(RETRY_MS);
  }

  #end(tag: string, line: string): void {
    this.#pending = null;
    this.#lastWaitLine = "";
    log(tag, line);
  }

  /** The earliest wish wins. */
  #checkIn(ms: number): void {
    const dueAtMs = performance.now() + ms;
    // A check due in 15 s replaces one due in 60 s, but not the other way round.
    if (this.#retry && this.#retry.dueAtMs <= dueAtMs) return;
    clearTimeout(this.#retry?.timer);
    const timer = setTimeout(() => {
      this.#retry = null;
      void this.check();
    }, ms).unref();
    this.#retry = { timer, dueAtMs };
  }
}

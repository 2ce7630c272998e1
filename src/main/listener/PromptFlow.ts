import type { RoomStartRequest } from "../../shared/channels/clinic/roomListener.ts";
import {
  dismissRoomPrompt,
  presentRoomPrompt,
  type RoomPromptAnswer,
  type RoomPromptPhase,
} from "../overlay/cards/roomPrompt.ts";
import { screenIsLocked } from "../platform/idleness/idle.ts";
import type { RoomAnswer, RoomEvent } from "./detector/decision/events.ts";
import { formatDiagnostics } from "./detector/logLines.ts";
import type { RoomListener } from "./detector/RoomListener.ts";
import { countUnder, type RoomDay } from "./RoomDay.ts";
import { type RoomCheckHandle, type RoomCheckResult, requestRoomListenerCheck } from "./relay/check.ts";
import { requestAppointmentStart } from "./relay/start.ts";
import { inMinutes, inSeconds, roomLog } from "./roomLog.ts";

const CHECK_MAX_MS = 20_000;
const CONFIRM_COUNTDOWN_MS = 30_000;
/** How long the card says why it won't start. */
const DECLINED_HOLD_MS = 2000;
const UNAVAILABLE_HOLD_MS = 4000;
const CHECK_DECLINE_SNOOZE_MS = 600_000;
const START_FAILURE_SNOOZE_MS = 600_000;
const BUSY_SNOOZE_MS = 600_000;
/** Asking again soon would meet the same answer. */
const LASTING_FAILURES = ["not_signed_in", "no_page", "already_live"];

/** What the controller shares with the flow. */
interface Listening {
  listener: RoomListener;
  day: RoomDay;
  snoozeUntil(untilMs: number): void;
  snoozedUntilMs(): number;
  refreshStatus(): void;
}

interface ActiveRoomPrompt {
  loose: boolean;
  /** Checking, counting down, or saying why it won't start. */
  phase: RoomPromptPhase;
  untilMs: number;
  startReason: "auto" | "confirmed";
  check: RoomCheckHandle | null;
  /** The card knows its prompt by this one function. */
  onAnswer(answer: RoomPromptAnswer): void;
}

/**
 * From "a conversation is heard" to its end: the card goes up, the web app checks what it hears, and the countdown or
 * the person starts the appointment. Whatever arrives for a prompt that is no longer the active one is dropped.
 */
export class PromptFlow {
  readonly #listening: Listening;
  #active: ActiveRoomPrompt | null = null;
  #startInFlight = false;

  constructor(listening: Listening) {
    this.#listening = listening;
  }

  handle(event: RoomEvent, now: number): void {
    roomLog(`${event.type} reason=${event.reason} ${formatDiagnostics(event.diagnostics)}`);
    if (event.type === "prompt") {
      this.#counts.prompts += 1;
      this.#open(event.tier === "loose", now);
    } else if (event.type === "cancel") {
      countUnder(this.#counts.cancels, event.reason);
      this.#interrupt(`cancelled: ${event.reason}`);
    } else {
      const reason = this.#active?.startReason ?? "auto";
      this.#counts.autoStarts += 1;
      this.#interrupt("the appointment starts");
      if (event.tier === "strict" || reason === "confirmed") void this.#requestStart(reason);
      else roomLog("loose auto_start without a visit verdict — not started");
    }
  }

  /**
   * Nobody can decline what is asked behind the lock. The caller looks before the detector decides: that would still start
   * a visit whose countdown is over. Answers whether a prompt has gone.
   */
  giveWayToLock(): boolean {
    if (!this.#active || !screenIsLocked()) return false;
    roomLog("the screen is locked");
    this.#loseCard(this.#active, "superseded");
    return true;
  }

  step(now: number): void {
    if (this.#active && now >= this.#active.untilMs) this.#timeIsUp(this.#active);
  }

  /** Nobody listens any more, so an open prompt must not start anything. */
  abandon(why: string): void {
    if (!this.#active) return;
    this.#interrupt(why);
    this.#decision.reset();
    roomLog(`prompt withdrawn (${why})`);
  }

  get #counts() {
    return this.#listening.day.counts;
  }

  get #decision() {
    return this.#listening.listener.decision;
  }

  #open(loose: boolean, now: number): void {
    this.#interrupt("a newer prompt");
    const prompt: ActiveRoomPrompt = {
      loose,
      phase: "checking",
      untilMs: now + CHECK_MAX_MS,
      startReason: "auto",
      check: null,
      onAnswer: (answer) =>
        this.#arrived(prompt, `answer ${answer} ignored (that prompt is closed)`, () => this.#answered(prompt, answer)),
    };
    this.#active = prompt;
    if (loose) this.#counts.loose_triggers += 1;
    this.#decision.setPromptDeadline(Number.POSITIVE_INFINITY);
    if (!this.#paint(prompt)) return;

    const only = loose ? " (loose tier: only a visit starts)" : "";
    roomLog(`checking — the page has ${inSeconds(CHECK_MAX_MS)} s to say whether it is an appointment${only}`);
    prompt.check = requestRoomListenerCheck({
      deadlineMs: prompt.untilMs,
      onResult: (result) =>
        this.#arrived(prompt, "check result ignored (that check is over)", () => this.#checked(prompt, result)),
    });
  }

  /** For what comes between two ticks. */
  #arrived(prompt: ActiveRoomPrompt, ifLate: string, take: () => void): void {
    if (prompt === this.#active) take();
    else roomLog(ifLate);
    this.#listening.refreshStatus();
  }

  #checked(prompt: ActiveRoomPrompt, result: RoomCheckResult | null): void {
    prompt.check = null;
    if (!result) {
      this.#noVerdict(prompt);
      return;
    }
    const { verdict, unavailable, words, seconds } = result;
    const said = unavailable ? `${verdict}/${unavailable}` : verdict;
    this.#counts.checks[verdict] += 1;
    if (unavailable === "signed_out") this.#counts.checks.signed_out += 1;
    roomLog(`check verdict=${said} words=${words} s=${seconds}`);

    if (prompt.loose && verdict === "visit") {
      this.#counts.loose_confirmed += 1;
      this.#confirm(prompt, "confirmed", "verdict visit, loose tier");
    } else if (prompt.loose) this.#withdrawLoose(prompt, `verdict ${said}`, unavailable ? CHECK_DECLINE_SNOOZE_MS : 0);
    else if (verdict === "visit" || verdict === "unsure") this.#confirm(prompt, "confirmed", `verdict ${verdict}`);
    else if (verdict === "busy") this.#withdrawBusy();
    else if (!unavailable) this.#decline(prompt, "not_clinical", DECLINED_HOLD_MS);
    else this.#decline(prompt, unavailable === "mic" ? "mic_unavailable" : unavailable, UNAVAILABLE_HOLD_MS);
  }

  #answered(prompt: ActiveRoomPrompt, answer: RoomPromptAnswer): void {
    if (answer === "start" || answer === "not_a_visit") {
      this.#interrupt(answer === "start" ? "Start appointment tapped" : "Not an appointment tapped");
      this.#apply(answer, answer);
    } else if (answer === "superseded") this.#loseCard(prompt, "superseded");
    else if (prompt.phase === "confirmed") roomLog("countdown ran out on screen — the listener decides");
    else this.#timeIsUp(prompt);
  }

  /** The end of the countdown is the decision's own matter. */
  #timeIsUp(prompt: ActiveRoomPrompt): void {
    if (prompt.phase === "checking") this.#noVerdict(prompt);
    else if (isDeclined(prompt)) this.#finishDecline(prompt, "said");
  }

  #noVerdict(prompt: ActiveRoomPrompt): void {
    const why = "no verdict by the deadline";
    this.#counts.checks.timeout += 1;
    if (prompt.loose) this.#withdrawLoose(prompt, why);
    else this.#confirm(prompt, "auto", why);
  }

  /** Without a verdict the countdown starts the appointment only if people are still talking at its end. */
  #confirm(prompt: ActiveRoomPrompt, startReason: ActiveRoomPrompt["startReason"], why: string): void {
    dropCheck(prompt, "the deadline passed");
    prompt.phase = "confirmed";
    prompt.untilMs = Date.now() + CONFIRM_COUNTDOWN_MS;
    prompt.startReason = startReason;
    this.#decision.setPromptDeadline(prompt.untilMs, { confirmed: startReason === "confirmed" });
    if (!this.#paint(prompt)) return;
    roomLog(`confirmed (${why}) — auto-starting in ${inSeconds(CONFIRM_COUNTDOWN_MS)} s, start reason ${startReason}`);
  }

  #decline(prompt: ActiveRoomPrompt, outcome: RoomPromptPhase, holdMs: number): void {
    prompt.phase = outcome;
    prompt.untilMs = Date.now() + holdMs;
    countUnder(this.#counts.cancels, outcome === "not_clinical" ? outcome : "check_unavailable");
    roomLog(`declined (${outcome}) — said for ${inSeconds(holdMs)} s, then the prompt leaves`);
    this.#paint(prompt);
  }

  /** Whether the card shows the prompt. One that nobody can see is ended. */
  #paint(prompt: ActiveRoomPrompt): boolean {
    if (this.giveWayToLock()) return false;
    const { phase, untilMs, startReason, onAnswer } = prompt;
    const shown = presentRoomPrompt({ phase, untilMs, startReason, onAnswer });
    if (!shown) this.#loseCard(prompt, "the overlay is busy");
    return shown;
  }

  #loseCard(prompt: ActiveRoomPrompt, why: "superseded" | "the overlay is busy"): void {
    if (isDeclined(prompt)) this.#finishDecline(prompt, why);
    else if (prompt.loose) this.#withdrawLoose(prompt, why);
    else if (why === "superseded") {
      this.#interrupt("the prompt was superseded");
      this.#apply("remind_later", "superseded→remind_later");
    } else {
      this.#interrupt(why);
      roomLog("prompt not shown — the overlay is busy (an agent run or the receptionist card); remind later");
      this.#apply("remind_later", "overlay_busy→remind_later");
    }
  }

  #finishDecline({ phase }: ActiveRoomPrompt, why: string): void {
    this.#close(why);
    this.#decision.reset();
    roomLog(`prompt left (${phase}, ${why}) — snoozed ${this.#snooze(CHECK_DECLINE_SNOOZE_MS)}`);
  }

  #withdrawBusy(): void {
    this.#close("the page is busy");
    this.#decision.withdrawPrompt(Date.now());
    countUnder(this.#counts.cancels, "check_busy");
    roomLog(`prompt withdrawn (the page is busy) — snoozed ${this.#snooze(BUSY_SNOOZE_MS)}`);
  }

  #withdrawLoose(prompt: ActiveRoomPrompt, why: string, restMs = 0): void {
    this.#close(why);
    this.#decision.withdrawPrompt(Date.now());
    if (lacksVisit(prompt)) this.#counts.loose_withdrawn += 1;
    countUnder(this.#counts.cancels, "loose_withdrawn");
    const spacing = inMinutes(this.#listening.listener.config.loose.minIntervalMs);
    const rest = restMs > 0 ? `; the listener rests ${this.#snooze(restMs)}` : "";
    roomLog(`prompt withdrawn (loose tier, ${why}) — no loose prompt for ${spacing} min from its trigger${rest}`);
  }

  /** Closes the prompt for a reason that lies outside its check. */
  #interrupt(why: string): void {
    if (this.#active && lacksVisit(this.#active)) this.#counts.loose_interrupted += 1;
    this.#close(why);
  }

  #close(why: string): void {
    const prompt = this.#active;
    if (!prompt) return;
    this.#active = null;
    dropCheck(prompt, why);
    dismissRoomPrompt();
  }

  #apply(answer: RoomAnswer, label: string): void {
    const now = Date.now();
    const { day, snoozeUntil, snoozedUntilMs } = this.#listening;
    const result = this.#decision.answer(now, answer);
    if (result.accepted) countUnder(day.counts.answers, label);
    if (result.snoozedUntilMs !== null) snoozeUntil(result.snoozedUntilMs);
    day.dismissals += result.dismissalsDelta;

    const ignored = result.accepted ? "" : " (no prompt open — ignored)";
    const snooze = inMinutes(Math.max(0, snoozedUntilMs() - now));
    roomLog(`answer ${label}${ignored} state=${result.state} snooze=${snooze}min dismissals=${day.dismissals}`);
    if (result.accepted && answer === "start") void this.#requestStart("accepted");
  }

  async #requestStart(reason: RoomStartRequest["reason"]): Promise<void> {
    if (this.#startInFlight) return roomLog(`start request (${reason}) skipped — one is already in flight`);
    this.#startInFlight = true;
    roomLog(`start request (${reason})`);
    const outcome = await requestAppointmentStart(reason);
    this.#startInFlight = false;

    roomLog(`start ${reason} → ${outcome.ok ? "ok" : `failed (${outcome.reason})`}`);
    countUnder(this.#counts.starts, outcome.ok ? "ok" : outcome.reason);
    if (!outcome.ok && LASTING_FAILURES.includes(outcome.reason)) {
      const time = this.#snooze(START_FAILURE_SNOOZE_MS);
      roomLog(`snoozed ${time} — the web page cannot start an appointment (${outcome.reason})`);
    }
    this.#listening.refreshStatus();
  }

  /** Answers the time as the log says it. */
  #snooze(ms: number): string {
    this.#listening.snoozeUntil(Date.now() + ms);
    return `${inMinutes(ms)} min`;
  }
}

const isDeclined = ({ phase }: ActiveRoomPrompt) => phase !== "checking" && phase !== "confirmed";
/** A prompt of the loose tier that the web app has not called a visit. */
const lacksVisit = ({ loose, startReason }: ActiveRoomPrompt) => loose && startReason !== "confirmed";

function dropCheck(prompt: ActiveRoomPrompt, why: string): void {
  if (!prompt.check) return;
  prompt.check.cancel();
  prompt.check = null;
  roomLog(`check cancelled (${why})`);
}

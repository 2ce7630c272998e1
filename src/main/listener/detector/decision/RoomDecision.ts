import type { RoomListenerConfig } from "../config.ts";
import type { RoomEvidence } from "../tracker/evidence.ts";
import { isBroadcast } from "../tracker/Vetoes.ts";
import { type Bar, barFor, type RoomContext } from "./context.ts";
import type { Blocker, DecisionState, Happening, RoomAnswer, RoomAnswerResult, RoomEvent, Tier } from "./events.ts";
import { HoldClock } from "./HoldClock.ts";

/** Decides when to ask, when to start, and when to take the question back. It has no timers: the caller tells the time. */
export class RoomDecision {
  readonly #config: RoomListenerConfig;
  readonly #strictClock: HoldClock;
  readonly #looseClock: HoldClock;
  #state: DecisionState = "idle";
  #tier: Tier = "strict";
  #promptDeadlineMs = -1;
  #promptConfirmed = false;
  #cooldownUntilMs = -1;
  #localSnoozeUntilMs = -1;
  #looseNotBeforeMs = Number.NEGATIVE_INFINITY;

  constructor(config: RoomListenerConfig) {
    this.#config = config;
    this.#strictClock = new HoldClock(config.graceMs);
    this.#looseClock = new HoldClock(config.graceMs);
  }

  get state(): DecisionState {
    return this.#state;
  }

  get promptTier(): Tier {
    return this.#tier;
  }

  /** What forbids listening now. */
  blocker(nowMs: number, context: RoomContext): Blocker | null {
    const sinceEndMs = context.msSinceLastEnd ?? -1;
    if (context.recordingActive) return "recording_started";
    if (context.micBusyElsewhere) return "mic_busy";
    if (sinceEndMs >= 0 && sinceEndMs < this.#config.endCooldownMs) return "after_end";
    return Math.max(context.snoozedUntilMs ?? -1, this.#localSnoozeUntilMs) > nowMs ? "snoozed" : null;
  }

  update(nowMs: number, evidence: RoomEvidence | null, context: RoomContext, loose: RoomEvidence | null) {
    const bar = barFor(this.#config, context, evidence?.broadcast.conservative ?? false, evidence?.speakers.score);
    const holds = evidence !== null && evidence.score >= bar.threshold;
    const blocker = this.blocker(nowMs, context);
    const eventOf = (happening: Happening, met: Bar = bar): RoomEvent => {
      const heldMs = this.#strictClock.heldMs(nowMs);
      const diagnostics = { ...met, state: this.#state, evidence, looseScore: loose?.score ?? 0, heldMs };
      return { ...happening, tier: this.promptTier, diagnostics };
    };

    if (this.#state === "prompting") {
      if (blocker) {
        this.#endPrompt(nowMs, blocker === "recording_started" ? "answered" : "cancelled");
        return eventOf({ type: "cancel", reason: blocker });
      }
      return nowMs >= this.#promptDeadlineMs ? eventOf(this.#atDeadline(nowMs, evidence, holds)) : null;
    }
    if (blocker || nowMs < this.#cooldownUntilMs) {
      this.#stopClocks();
      this.#state = blocker ? "idle" : "listening";
      return null;
    }

    this.#strictClock.run(nowMs, holds);
    this.#state = this.#strictClock.running ? "candidate" : "listening";
    if (holds && this.#strictClock.heldMs(nowMs) >= bar.requiredMs) {
      this.#openPrompt(nowMs, "strict");
      return eventOf({ type: "prompt", reason: "evidence_sustained" });
    }
    const looseBar = this.#looseStep(nowMs, evidence, context, loose);
    if (!looseBar) return null;
    this.#openPrompt(nowMs, "loose");
    return eventOf({ type: "prompt", reason: "loose_evidence_sustained" }, looseBar);
  }

  answer(nowMs: number, answer: RoomAnswer): RoomAnswerResult {
    const accepted = this.#state === "prompting";
    if (accepted) this.#endPrompt(nowMs, answer === "start" ? "answered" : "idle");
    const result = { state: this.#state, snoozedUntilMs: null, dismissalsDelta: 0, accepted };
    if (!accepted || answer === "start") return result;
    const dismissed = answer === "not_a_visit";
    this.#localSnoozeUntilMs = nowMs + (dismissed ? this.#config.notAVisitSnoozeMs : this.#config.remindLaterSnoozeMs);
    return { ...result, snoozedUntilMs: this.#localSnoozeUntilMs, dismissalsDelta: Number(dismissed) };
  }

  /** An infinite deadline holds the prompt open. A confirmed one starts even when the room has gone quiet. */
  setPromptDeadline(deadlineMs: number, { confirmed = false } = {}): void {
    if (this.#state !== "prompting" || Number.isNaN(deadlineMs)) return;
    this.#promptDeadlineMs = deadlineMs;
    this.#promptConfirmed = confirmed;
  }

  withdrawPrompt(nowMs: number): void {
    if (this.#state === "prompting") this.#endPrompt(nowMs, "cancelled", { cooldown: this.#tier === "strict" });
  }

  /** Forgets everything but when the loose tier may ask again. */
  reset(): void {
    this.#stopClocks();
    this.#state = "idle";
    this.#tier = "strict";
    this.#cooldownUntilMs = -1;
    this.#localSnoozeUntilMs = -1;
  }

  #atDeadline(nowMs: number, evidence: RoomEvidence | null, holds: boolean): Happening {
    const strict = this.#tier === "strict";
    const stillHeard = strict && holds;
    if (stillHeard || this.#promptConfirmed) {
      this.#endPrompt(nowMs, "auto_start");
      return { type: "auto_start", reason: stillHeard ? "timeout_evidence_holds" : "timeout_confirmed" };
    }
    this.withdrawPrompt(nowMs);
    if (!strict) return { type: "cancel", reason: "loose_unconfirmed" };
    return { type: "cancel", reason: evidence && isBroadcast(evidence.broadcast) ? "broadcast" : "evidence_lost" };
  }

  /** The bar that the loose tier has met, when it is to ask now. It waits while the strict tier is on its way. */
  #looseStep(nowMs: number, strict: RoomEvidence | null, context: RoomContext, loose: RoomEvidence | null): Bar | null {
    const clock = this.#looseClock;
    if (!strict || !loose) {
      clock.stop();
      return null;
    }
    const conservative = strict.broadcast.conservative || loose.broadcast.conservative;
    const { threshold, requiredMs } = barFor(this.#config, context, conservative, loose.speakers.score);
    const holds = !isBroadcast(strict.broadcast) && !isBroadcast(loose.broadcast) && loose.score >= threshold;
    if (this.#state === "candidate") {
      clock.pause(nowMs, holds);
      return null;
    }
    clock.run(nowMs, holds);
    const bar = { threshold, requiredMs: requiredMs + Math.max(0, this.#config.loose.extraHoldMs) };
    return holds && nowMs >= this.#looseNotBeforeMs && clock.heldMs(nowMs) >= bar.requiredMs ? bar : null;
  }

  #openPrompt(nowMs: number, tier: Tier): void {
    this.#state = "prompting";
    this.#tier = tier;
    this.#looseClock.stop();
    if (tier === "loose") this.#looseNotBeforeMs = nowMs + this.#config.loose.minIntervalMs;
    this.setPromptDeadline(nowMs + this.#config.promptTimeoutMs);
  }

  #endPrompt(nowMs: number, state: DecisionState, { cooldown = true } = {}): void {
    this.#stopClocks();
    this.#state = state;
    this.#cooldownUntilMs = cooldown ? nowMs + this.#config.repromptCooldownMs : -1;
  }

  #stopClocks(): void {
    this.#strictClock.stop();
    this.#looseClock.stop();
  }
}

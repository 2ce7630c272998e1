import type { RoomListenerStatus } from "../../shared/channels/clinic/roomListener.ts";
import { clamp } from "../../shared/clamp.ts";
import { getSettings } from "../base/settings.ts";
import { msSince } from "../base/time/msSince.ts";
import { every } from "../base/time/timing.ts";
import { Capture } from "./capture/Capture.ts";
import { ACCESS_DENIED_DETAIL } from "./capture/messages.ts";
import type { RoomContext } from "./detector/decision/context.ts";
import type { Blocker } from "./detector/decision/events.ts";
import { evidenceLine } from "./detector/logLines.ts";
import { RoomListener } from "./detector/RoomListener.ts";
import { PromptFlow } from "./PromptFlow.ts";
import { Workstation } from "./probes/Workstation.ts";
import { countUnder, RoomDay, type RoomDayCounts } from "./RoomDay.ts";
import { roomLog } from "./roomLog.ts";

const TICK_MS = 1000;
/** Nothing may block for this long before the microphone opens, and a blocker must last this long before it closes. */
const START_HOLD_MS = 5000;
const STOP_HOLD_MS = 5000;
const EVIDENCE_LOG_MS = 30_000;
/** A longer time between two updates was a pause in listening. */
const MAX_LISTENED_STEP_MS = 5000;

const IDLE_DETAIL: Record<Blocker, string> = {
  recording_started: "An appointment is running",
  mic_busy: "Another app is using the mic",
  snoozed: "Snoozed",
  after_end: "Just after an appointment ended",
};
const STARTING_DETAIL = "Getting ready";

export interface RoomListenerDiagnostics {
  enabled: boolean;
  state: RoomListenerStatus["state"];
  detail: string | null;
  capturing: boolean;
  device: string | null;
  micBusyApps: string[];
  snoozedUntil: string | null;
  lastEndAt: string | null;
  dismissalsToday: number;
  today: RoomDayCounts;
  lastEvidence: string | null;
}

export function isRoomListenerEnabled(): boolean {
  return getSettings().roomListener?.enabled !== false;
}

/** Once a second: asks whether anything forbids listening, opens or closes the microphone, and consults the detector. */
export class RoomListenerController {
  readonly #listener = new RoomListener();
  readonly #day = new RoomDay();
  readonly #workstation = new Workstation(() => {
    this.#day.counts.micBusyEpisodes += 1;
  });
  readonly #flow = new PromptFlow({
    listener: this.#listener,
    day: this.#day,
    snoozeUntil: (untilMs) => this.#snoozeUntil(untilMs),
    snoozedUntilMs: () => this.#snoozedUntilMs,
    refreshStatus: () => this.#refreshStatus(),
  });
  readonly #capture = new Capture({
    onSound: (samples) => this.#listener.push(samples),
    onClosed: (why) => {
      this.#listener.resetAudio();
      this.#blockedSince = null;
      this.#flow.abandon(why);
    },
    onFailure: (code) => countUnder(this.#day.counts.captureFailures, code),
    refreshStatus: () => this.#refreshStatus(),
  });

  #stopTicking: (() => void) | null = null;
  #enabled = false;
  #accessDenied = false;
  #lastBlock: Blocker | null = null;
  #clearSince: number | null = null;
  #blockedSince: number | null = null;
  #snoozedUntilMs = 0;
  #lastListenTickAt: number | null = null;
  #lastEvidence: { line: string; at: number } | null = null;
  #lastStatus: RoomListenerStatus | null = null;

  start(): void {
    this.#stopTicking = every(TICK_MS, () => this.tick());
    this.tick();
  }

  dispose(): void {
    this.#stopTicking?.();
    this.#stopTicking = null;
    this.#flow.abandon("shutdown");
    this.#capture.stop("shutdown");
  }

  tick(now = Date.now()): void {
    if (isRoomListenerEnabled()) this.#step(now);
    else if (this.#enabled) this.#disable();
    this.#refreshStatus();
  }

  status(): RoomListenerStatus {
    return { ...(this.#lastStatus ?? this.#currentStatus()) };
  }

  diagnostics(): RoomListenerDiagnostics {
    const { enabled, state, detail = null } = this.status();
    const { lastEndAt } = this.#workstation;
    const { counts, dismissals } = this.#day;
    return {
      enabled,
      state,
      detail,
      capturing: this.#capture.isOpen,
      device: this.#capture.device,
      micBusyApps: this.#workstation.micBusyApps.slice(0, 6),
      snoozedUntil: this.#snoozedUntilMs > Date.now() ? new Date(this.#snoozedUntilMs).toISOString() : null,
      lastEndAt: lastEndAt === null ? null : new Date(lastEndAt).toISOString(),
      dismissalsToday: dismissals,
      today: { ...structuredClone(counts), listeningSeconds: Math.round(counts.listeningSeconds) },
      lastEvidence: this.#lastEvidence?.line ?? null,
    };
  }

  #step(now: number): void {
    if (!this.#enabled) this.#enable();
    this.#day.roll(now);
    const { accessDenied, ...facts } = this.#workstation.look(now, this.#capture.isOpen);
    this.#followAccess(accessDenied);
    if (accessDenied) return;

    const context = { ...facts, snoozedUntilMs: this.#snoozedUntilMs, dismissalsToday: this.#day.dismissals };
    this.#lastBlock = this.#listener.decision.blocker(now, context);
    if (this.#capture.isOpen) this.#listen(now, context);
    else this.#awaitTurn(now);
  }

  #enable(): void {
    this.#enabled = true;
    this.#workstation.forgetReadings();
    roomLog("enabled");
  }

  /** The counters and the snooze stay. */
  #disable(): void {
    this.#flow.abandon("disabled");
    this.#capture.stop("disabled");
    this.#capture.forgetFailures();
    this.#listener.decision.reset();
    this.#enabled = false;
    this.#accessDenied = false;
    this.#clearSince = null;
    this.#lastBlock = null;
    roomLog("disabled");
  }

  #followAccess(denied: boolean): void {
    if (denied === this.#accessDenied) return;
    this.#accessDenied = denied;
    this.#capture.stop("access_denied");
    // The privacy switch is the likely reason of a failure before it, so its return is not kept waiting.
    this.#capture.endBackOff();
    this.#clearSince = null;
    this.#lastBlock = null;
    roomLog(
      denied ? "unavailable: microphone access is off in Windows privacy settings" : "microphone access is back on",
    );
  }

  #awaitTurn(now: number): void {
    this.#clearSince = this.#lastBlock ? null : (this.#clearSince ?? now);
    const isClear = this.#clearSince !== null && msSince(this.#clearSince, now) >= START_HOLD_MS;
    if (!isClear || !this.#capture.mayStart(now)) return;
    this.#clearSince = null;
    this.#workstation.forgetOpenPatient();
    this.#capture.start(now);
  }

  #listen(now: number, context: RoomContext): void {
    const sound = this.#capture.checkSound(now);
    if (sound === "stalled") return;
    this.#flow.giveWayToLock();
    if (sound === "fresh") this.#consultDetector(now, context);
    this.#flow.step(now);

    this.#blockedSince = this.#lastBlock ? (this.#blockedSince ?? now) : null;
    if (this.#lastBlock && msSince(this.#blockedSince ?? now, now) >= STOP_HOLD_MS) this.#capture.stop(this.#lastBlock);
  }

  #consultDetector(now: number, context: RoomContext): void {
    const listenedMs = clamp(now - (this.#lastListenTickAt ?? now), 0, MAX_LISTENED_STEP_MS);
    this.#day.counts.listeningSeconds += listenedMs / 1000;
    this.#lastListenTickAt = now;

    const event = this.#listener.update(now, context);
    if (event) this.#flow.handle(event, now);

    if (this.#lastEvidence && now - this.#lastEvidence.at < EVIDENCE_LOG_MS) return;
    const { state } = this.#listener.decision;
    const loose = this.#listener.looseEvidence();
    this.#lastEvidence = { line: evidenceLine(this.#listener.evidence(), state), at: now };
    roomLog(this.#lastEvidence.line);
    if (loose.utterances > 0) roomLog(`loose ${evidenceLine(loose, state)}`);
  }

  /** A snooze is never shortened, and shows in the status before the next tick. */
  #snoozeUntil(untilMs: number): void {
    this.#snoozedUntilMs = Math.max(this.#snoozedUntilMs, untilMs);
    if (this.#enabled) this.#lastBlock ??= "snoozed";
  }

  #refreshStatus(): void {
    const status = this.#currentStatus();
    const same = status.state === this.#lastStatus?.state && status.detail === this.#lastStatus.detail;
    if (same || !this.#stopTicking) return;
    this.#lastStatus = status;
    roomLog(`status ${status.state}${status.detail ? ` (${status.detail})` : ""}`);
  }

  #currentStatus(): RoomListenerStatus {
    if (!this.#enabled) return { enabled: false, state: "off" };
    const trouble = this.#accessDenied ? ACCESS_DENIED_DETAIL : this.#capture.trouble;
    if (trouble) return { enabled: true, state: "unavailable", detail: trouble };
    if (this.#listener.decision.state === "prompting") return { enabled: true, state: "prompting" };
    if (this.#lastBlock) return { enabled: true, state: "idle", detail: IDLE_DETAIL[this.#lastBlock] };
    if (this.#capture.isOpen) return { enabled: true, state: "listening" };
    return { enabled: true, state: "idle", detail: STARTING_DETAIL };
  }
}

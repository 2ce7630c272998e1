import { getSettings } from "../../base/settings.ts";
import { msSince } from "../../base/time/msSince.ts";
import { isRendererRecording } from "../../webApp/claims/recordingClaims.ts";
import { roomLog } from "../roomLog.ts";
import { probeMicConsent } from "./micConsent.ts";
import { Polled } from "./Polled.ts";
import { probePmsPatientOpen } from "./patientOpen.ts";
import { readTodaySchedule, scheduleContext } from "./schedule.ts";

const MIC_POLL_MS = 5000;
const PMS_POLL_MS = 5000;
const SCHEDULE_POLL_MS = 120_000;

/** What the workstation tells besides the sound: who has the microphone, who is due, and whose chart is open. */
export class Workstation {
  /** The other programs that hold the microphone. */
  micBusyApps: string[] = [];
  /** When a recording last ended, or another program let go of the microphone. */
  lastEndAt: number | null = null;

  readonly #microphone = new Polled(() => probeMicConsent(), MIC_POLL_MS);
  readonly #patientOpen = new Polled(() => probePmsPatientOpen(getSettings().preferredAdapter), PMS_POLL_MS);
  readonly #schedule = new Polled(() => readTodaySchedule(getSettings().preferredAdapter), SCHEDULE_POLL_MS);
  readonly #onMicTaken: () => void;
  #recording = false;

  constructor(onMicTaken: () => void) {
    this.#onMicTaken = onMicTaken;
  }

  look(now: number, capturing: boolean) {
    this.#microphone.maybeRefresh(now);
    this.#schedule.maybeRefresh(now);
    if (capturing) this.#patientOpen.maybeRefresh(now);
    this.#followRecording(now);
    this.#followMicrophone(now);
    return {
      accessDenied: this.#microphone.value?.accessDenied === true,
      recordingActive: this.#recording,
      micBusyElsewhere: this.micBusyApps.length > 0,
      ...scheduleContext(this.#schedule.value, now),
      pmsPatientOpen: this.#patientOpen.value,
      msSinceLastEnd: this.lastEndAt === null ? null : msSince(this.lastEndAt, now),
    };
  }

  forgetOpenPatient(): void {
    this.#patientOpen.reset();
  }

  forgetReadings(): void {
    for (const probe of [this.#microphone, this.#patientOpen, this.#schedule]) probe.reset();
    this.micBusyApps = [];
  }

  #followRecording(now: number): void {
    const was = this.#recording;
    this.#recording = isRendererRecording(now);
    if (was && !this.#recording) this.#ended(now, "recording ended");
  }

  #followMicrophone(now: number): void {
    const wasBusy = this.micBusyApps.length > 0;
    this.micBusyApps = this.#microphone.value?.apps ?? [];
    const busy = this.micBusyApps.length > 0;
    if (wasBusy && !busy) this.#ended(now, "microphone free again");
    if (wasBusy || !busy) return;
    this.#onMicTaken();
    roomLog(`microphone in use by ${this.micBusyApps.join(", ")}`);
  }

  #ended(now: number, what: string): void {
    this.lastEndAt = now;
    roomLog(`${what} — 3 min cooldown`);
  }
}

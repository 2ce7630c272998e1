// Keeps a visit that is being recorded in sight while the person works in other programs.

import type { BrowserWindow } from "electron";
import type { RecordingState } from "../../../shared/chrome/overlayState.ts";
import { oneLine } from "../../../shared/text.ts";
import { despite } from "../../base/despite.ts";
import { every } from "../../base/time/timing.ts";
import { getMainAppWindow } from "../../webApp/windows.ts";
import { keepOverlay } from "../openAutomationOverlay.ts";
import type { OverlayHandle } from "../ownerHandle.ts";
import { sendScribeLevel } from "../paint.ts";
import { onLiveCallOver } from "../side/liveCall.ts";
import { VISIT_CARD } from "./questionCard.ts";

const SCRIBE_HUD_STALE_MS = 10_000;
const STALE_CHECK_MS = 2000;
const SCRIBE_HUD_LEAVE_MS = 480;
const NAME_MAX_CHARS = 60;

type ScribeUpdate = Omit<RecordingState, "kind">;

let recording: { state: RecordingState; toldAtMs: number } | null = null;
let stopWatching: (() => void) | null = null;
/** On the overlay, or on a call's card. */
let card: OverlayHandle | null = null;
let endListener: (() => void) | null = null;
const watchedWindows = new WeakSet<BrowserWindow>();

/** Takes what the web app says of its recording, null at its end; whether the card shows it. */
export function updateScribeHud(update: ScribeUpdate | null): boolean {
  recording = update && { state: recordingState(update), toldAtMs: Date.now() };
  if (recording) {
    stopWatching ??= watchRecording();
    watchMainWindow();
  } else {
    stopWatching?.();
    stopWatching = null;
  }
  return paint();
}

export function scribeHudLevel(level: number): void {
  sendScribeLevel(level);
}

/** Who hears that End was pressed, in place of whoever did before. */
export function onScribeHudEnd(listener: () => void): void {
  endListener = listener;
}

/** The card stays until the web app says that its recording has ended. */
export function scribeHudEndPressed(): void {
  despite("overlay", "the recording's end listener threw", () => endListener?.());
}

/** The web app shows its recording itself. */
export function tarnelWindowInFront(): boolean {
  const main = getMainAppWindow();
  return main?.isFocused() === true && !main.isMinimized();
}

function recordingState({ patientName, recordedMs, runningSinceMs, micIssue, hearing }: ScribeUpdate): RecordingState {
  const name = oneLine(patientName ?? "");
  return {
    kind: "recording",
    patientName: [...name].slice(0, NAME_MAX_CHARS).join("") || null,
    recordedMs: Math.round(recordedMs ?? 0),
    runningSinceMs: runningSinceMs ?? null,
    micIssue: micIssue ?? null,
    hearing: hearing !== false,
  };
}

function paint(): boolean {
  if (!recording || tarnelWindowInFront()) {
    card?.leave(SCRIBE_HUD_LEAVE_MS);
    return false;
  }
  card = keepOverlay(card, VISIT_CARD);
  card?.setState(recording.state);
  return card !== null;
}

function watchRecording(): () => void {
  // A page that was loaded anew, or has crashed, never tells the end.
  const stopChecking = every(STALE_CHECK_MS, () => {
    if (recording && Date.now() - recording.toldAtMs > SCRIBE_HUD_STALE_MS) updateScribeHud(null);
  });
  const stopHearing = onLiveCallOver(paint);
  return () => {
    stopChecking();
    stopHearing();
  };
}

function watchMainWindow(): void {
  const main = getMainAppWindow();
  if (!main || watchedWindows.has(main)) return;
  watchedWindows.add(main);
  main.on("focus", paint);
  main.on("blur", paint);
  main.once("closed", () => updateScribeHud(null));
}

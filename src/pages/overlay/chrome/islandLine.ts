/*
 * Works out what the island says for a state at a given time, without touching the page.
 * islandLine picks a builder by the state's kind, and each builder returns the fixed words apart
 * from the clock, the part that depends on the time. The same state can therefore be asked again
 * later for a fresh clock.
 */
import type {
  PaintedOverlayState,
  QuestionState,
  RecordingState,
  RunningState,
} from "../../../shared/chrome/overlayState.ts";
import { MIC_ISSUES, micIssueWords } from "../../../shared/micIssue.ts";
import { clockText } from "../../shared/clockText.ts";
import { clipText, countdownText, pauseSecondsLeft } from "../words.ts";

/** The one line at the top of the display. */
export interface IslandLine {
  icon: "working" | "waiting" | "paused" | "stopped" | "scribe";
  words: string;
  /** Follows the words and changes with time. */
  clock?: string;
  shimmer?: boolean;
  button?: string;
}

const WORDS_MAX = 64;

/** Null when there is nothing left to say up there: the run has ended, well or not. */
export function islandLine(state: PaintedOverlayState, nowMs: number): IslandLine | null {
  switch (state.kind) {
    case "error":
    case "success":
      return null;
    case "question":
      return questionLine(state, nowMs);
    case "settle":
      return { icon: "waiting", words: "Corvane needs your decision" };
    case "recording":
      return recordingLine(state, nowMs);
    default:
      return runningLine(state, nowMs);
  }
}

function runningLine({ pausedAtMs, resumeAfterMs, escToStop }: RunningState, nowMs: number): IslandLine {
  const button = escToStop ? "Esc to cancel" : "Cancel";
  if (pausedAtMs === undefined) {
    return { icon: "working", words: "Corvane is working with your PMS", shimmer: true, button };
  }
  const left = pauseSecondsLeft({ pausedAtMs, resumeAfterMs }, nowMs);
  // An empty clock once the wait is over: the line stays but no longer counts.
  const clock = left > 0 ? ` · continuing in ${left}s` : "";
  return { icon: "paused", words: "Paused while you use the computer", clock, button };
}

function questionLine(state: QuestionState, nowMs: number): IslandLine {
  const icon = state.icons?.length ? "scribe" : "waiting";
  const shimmer = state.islandShimmer === true;
  const own = clipText(state.islandText ?? "", WORDS_MAX);
  // Text that clips down to nothing, such as a lone ellipsis, gets the standard words.
  if (!own) return { icon, words: "Corvane needs your decision", shimmer };
  // Clipping takes a closing ellipsis off. It is put back only while the words shimmer, so
  // "Checking…" reads "Checking" once it stands still.
  const words = shimmer && state.islandText?.trimEnd().endsWith("…") ? `${own}…` : own;
  const label = state.islandCountdown?.trim();
  // A countdown needs both its label and its end time; with one of them missing, no clock is
  // shown.
  if (!label || state.countdownUntilMs === undefined) return { icon, words, shimmer };
  return { icon, words, shimmer, clock: ` · ${label} ${countdownText(state.countdownUntilMs, nowMs)}` };
}

function recordingLine(state: RecordingState, nowMs: number): IslandLine {
  // An issue that isn't in the known list is passed over, and the line shows the usual clock.
  const issue = MIC_ISSUES.find((known) => known === state.micIssue);
  if (issue) return { icon: "stopped", words: `Check mic input · ${micIssueWords(issue)}`, button: "End" };
  // Without a start time only the stored length counts. A start that lies ahead of now adds
  // nothing rather than shortening the recording.
  const runningMs = state.runningSinceMs ? Math.max(0, nowMs - state.runningSinceMs) : 0;
  const seconds = Math.floor(((state.recordedMs ?? 0) + runningMs) / 1000);
  // A name of nothing but spaces counts as none.
  const words = state.patientName?.trim() || "Transcribing";
  return { icon: "scribe", words, clock: ` · ${clockText(seconds, true)}`, button: "End" };
}

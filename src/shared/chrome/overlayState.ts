import type { MicIssueKind } from "../micIssue.ts";
import type { LaneChip } from "../runs/lane.ts";
import type { StepOutcome } from "../runs/stepOutcome.ts";

/** What an owner of the overlay asks it to show. */
export type OverlayState = RunningState | QuestionState | ErrorState | SuccessState | SettleState | RecordingState;

/** What the overlay's page receives: the state, and how to paint it. */
export type PaintedOverlayState = OverlayState & {
  chrome: OverlayChrome;
  glass: GlassMode;
  /** The page is to wait a moment for the first picture under its glass. */
  glassSeed?: true;
};

/** The screen under the chrome is blurred as it goes, or, without a graphics card, once for each picture. */
export type GlassMode = "blur" | "frost";

/** A card at the bottom of the screen, or a frame around the whole display. */
export type OverlayChrome = "card" | "agent";

/** One step of a run's timeline. It has ended once `endedAtMs` is there. */
export interface OverlayStep {
  id: string;
  title: string;
  /** An answered question, or a rule of the practice that took effect. */
  kind?: "question" | "rule";
  startedAtMs: number;
  endedAtMs?: number;
  /** Finished thoughts, a line each. */
  thoughts?: string;
  /** The thought that the engine is still writing. */
  streamingThought?: string;
  summary?: string;
  outcome?: StepOutcome;
  /** The engine words its steps itself. */
  titles?: "own";
}

export interface RunningState {
  kind: "running";
  steps: OverlayStep[];
  /** Since when a person's input holds the run; only while it does. */
  pausedAtMs?: number;
  resumeAfterMs?: number;
  escToStop?: boolean;
  taskName?: string;
  lane?: LaneChip;
  teach?: TeachView;
  /** A button that ends a demonstration. */
  finish?: { label: string };
  /** Added when it is painted: a person may take this run over to teach it. */
  teachLive?: true;
}

export interface QuestionState {
  kind: "question";
  headline?: string;
  question?: string;
  /** One button each; the answer is the pressed button's text. */
  options?: string[];
  icons?: QuestionIcon[];
  rows?: { label: string; value: string }[];
  consequence?: string;
  allowCustom?: boolean;
  customPlaceholder?: string;
  /** An empty hint hides the hint line; without one the page shows its own. */
  hint?: string;
  hintStays?: boolean;
  /** The hint answers something typed that could not be used. */
  reask?: boolean;
  takeKeyboard?: boolean;
  keyboardHint?: string;
  /** Whose window may hand its keyboard to the question; never sent to the page. */
  keyboardPms?: KeyboardPms;
  /** Added when it is painted: whether the typed-answer field has the keyboard. */
  keyboardHeld?: boolean;
  noCancel?: boolean;
  cancelLabel?: string;
  countdownUntilMs?: number;
  alertEveryMs?: number;
  islandText?: string;
  islandShimmer?: boolean;
  islandCountdown?: string;
  /** The chrome holds still. */
  steady?: boolean;
}

type QuestionIcon = "microphone" | "stop-circle" | "calendar-plus" | "play-circle" | "prohibit";

export interface KeyboardPms {
  hwnd: string | null;
  exes: string[];
}

export interface ErrorState {
  kind: "error";
  headline?: string;
  detail?: string;
  canRetry?: boolean;
  /** The person stopped the run. */
  stopped?: boolean;
  failureClass?: "teachable" | "infra";
  bundleFiled?: boolean;
  reported?: boolean;
  noFixReason?: "unknown-job";
}

/** For a failure that no correction can help. Corvane's team knows only of one that was reported. */
export function withFlag(told: string, reported = false): string {
  return reported ? `${told} I've flagged it for the Corvane team.` : told;
}

export interface SuccessState {
  kind: "success";
  headline?: string;
  detail?: string;
  /** Some of the work was left undone: headline and detail say what, in either chrome. */
  incomplete?: boolean;
  lane?: LaneChip;
  teach?: TeachView;
}

/** The card on which a person approves or refines what a finished run did. */
export interface SettleState {
  kind: "settle";
  headline: string;
  detail: string;
  dwellMs?: number;
  settledAtMs?: number;
  mandatory?: boolean;
  canRefine?: boolean;
  lane?: LaneChip;
}

export interface RecordingState {
  kind: "recording";
  patientName?: string | null;
  /** What was recorded before `runningSinceMs`. */
  recordedMs?: number;
  runningSinceMs?: number | null;
  micIssue?: MicIssueKind | null;
  hearing?: boolean;
}

export interface TeachView {
  stage: "listening" | "processing" | "learned" | "validated";
  title: string;
  startedAtMs: number;
  captions: { finals: string[]; interim: string };
  inputs: { icon: "mouse" | "keyboard" | "window"; label: string }[];
  steps: number;
  captionsUnavailable?: boolean;
  /** Nothing that the person says is recorded. */
  unheard?: boolean;
  note?: string;
}

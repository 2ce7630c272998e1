import type { PaintedOverlayState } from "../../shared/chrome/overlayState.ts";
import { isJsonObject } from "../../shared/json.ts";

type FieldOf<S> = S extends unknown ? keyof S : never;

const FIELDS: Record<FieldOf<PaintedOverlayState>, (value: unknown) => boolean> = {
  kind: isText,
  chrome: isText,
  glass: isText,
  glassSeed: isFlag,
  steps: Array.isArray,
  pausedAtMs: Number.isFinite,
  resumeAfterMs: Number.isFinite,
  escToStop: isFlag,
  taskName: isText,
  lane: isJsonObject,
  teach: isJsonObject,
  teachLive: isFlag,
  finish: isJsonObject,
  headline: isText,
  question: isText,
  options: Array.isArray,
  icons: Array.isArray,
  rows: Array.isArray,
  consequence: isText,
  allowCustom: isFlag,
  customPlaceholder: isText,
  hint: isText,
  hintStays: isFlag,
  reask: isFlag,
  takeKeyboard: isFlag,
  keyboardHint: isText,
  keyboardPms: isJsonObject,
  keyboardHeld: isFlag,
  noCancel: isFlag,
  cancelLabel: isText,
  countdownUntilMs: Number.isFinite,
  alertEveryMs: Number.isFinite,
  islandText: isText,
  islandShimmer: isFlag,
  islandCountdown: isText,
  steady: isFlag,
  detail: isText,
  incomplete: isFlag,
  canRetry: isFlag,
  stopped: isFlag,
  failureClass: isText,
  bundleFiled: isFlag,
  reported: isFlag,
  noFixReason: isText,
  dwellMs: Number.isFinite,
  settledAtMs: Number.isFinite,
  mandatory: isFlag,
  canRefine: isFlag,
  patientName: isText,
  recordedMs: Number.isFinite,
  runningSinceMs: Number.isFinite,
  micIssue: isText,
  hearing: isFlag,
};

/** The state without the fields that do not hold what they should: each then counts as absent. */
export function readState(given: PaintedOverlayState): PaintedOverlayState {
  const fits = ([field, value]: [string, unknown]) => FIELDS[field as keyof typeof FIELDS]?.(value);
  return Object.fromEntries(Object.entries(given).filter(fits)) as PaintedOverlayState;
}

function isText(value: unknown): boolean {
  return typeof value === "string";
}

function isFlag(value: unknown): boolean {
  return typeof value === "boolean";
}

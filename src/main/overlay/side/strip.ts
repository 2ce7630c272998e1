// Who has the strip on a call's card, and what it says of them.
import type { LiveCallCua } from "../../../shared/channels/clinic/automation.ts";
import type { OverlayState } from "../../../shared/chrome/overlayState.ts";

/** A run, or a visit that is being recorded. */
export interface StripOwner {
  readonly sinceMs: number;
  /** What it would show on the overlay. */
  state: OverlayState;
}

/** The newest run, or else a visit that is being recorded. */
export const strip: { owner: StripOwner | null } = { owner: null };

/** Whether a run is at work on the strip. It may outlast its call. */
export function isRunOnCallCard(): boolean {
  return strip.owner?.state.kind === "running" || strip.owner?.state.kind === "question";
}

/** For the shortest failure. */
const LIVE_CALL_ERROR_AUTO_DISMISS_MS = 4000;
/** For a person who is also on the phone. */
const READING_MS_PER_CHARACTER = 80;

/** The strip has no buttons: what came of a run stands there for long enough to read it. */
export function readingMs(owner: StripOwner): number {
  const { title, detail = "" } = lineOf(owner);
  return Math.max(LIVE_CALL_ERROR_AUTO_DISMISS_MS, (title + detail).length * READING_MS_PER_CHARACTER);
}

export function lineOf({ state, sinceMs }: StripOwner): LiveCallCua {
  switch (state.kind) {
    case "running": {
      const step = state.steps.findLast(({ endedAtMs }) => endedAtMs === undefined) ?? state.steps.at(-1);
      const { title, startedAtMs } = step ?? state.teach ?? { title: "Working in the schedule", startedAtMs: sinceMs };
      const detail = step?.thoughts?.trim().split("\n").at(-1)?.trim() || undefined;
      return { kind: "running", title, detail, startedAtMs, paused: state.pausedAtMs !== undefined };
    }
    case "success":
    case "settle":
      return { kind: "done", title: state.headline ?? "", detail: state.detail };
    case "error":
      return { kind: "error", title: state.headline || "The schedule read didn't finish", detail: state.detail };
    case "recording":
      return { kind: "running", title: "Transcribing", startedAtMs: sinceMs };
    case "question":
      return { kind: "running", title: "Deciding how to proceed", detail: state.question, startedAtMs: sinceMs };
  }
}

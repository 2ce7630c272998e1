import type { InputEvent } from "../../platform/contract.ts";
import { desktop } from "../../platform/desktop.ts";
import { cancelAutomationByUser } from "./cancelAutomation.ts";
import { ESCAPE_KEYCODE } from "./escStop.ts";

const waiting = new Set<symbol>();
let stopHearing: (() => void) | null = null;
let monitors = 0;

/** Lets Esc cancel work that waits for the mouse or for an answer, when no monitor listens. Answers how to stop. */
export function hearEscWhileWaiting(): () => void {
  const work = Symbol();
  waiting.add(work);
  stopHearing ??= desktop().hearInput(heard);
  return () => {
    waiting.delete(work);
    if (waiting.size > 0) return;
    stopHearing?.();
    stopHearing = null;
  };
}

/**
 * Only a run's monitor can tell the person's Esc from the engine's. Answers how it gives the key back: an Esc that came
 * too late for its run still counts for what waits.
 */
export function leaveEscToMonitor(): (escPending: boolean) => void {
  monitors += 1;
  return (escPending) => {
    monitors -= 1;
    if (escPending) cancelWhatWaits();
  };
}

function heard(event: InputEvent): void {
  if (monitors === 0 && event.kind === "key" && event.keycode === ESCAPE_KEYCODE) cancelWhatWaits();
}

function cancelWhatWaits(): void {
  if (waiting.size === 0) return;
  waiting.clear();
  cancelAutomationByUser();
}

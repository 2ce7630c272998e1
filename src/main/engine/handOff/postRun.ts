import { every } from "../../base/time/timing.ts";
import type { InputEvent } from "../../platform/contract.ts";
import { desktop } from "../../platform/desktop.ts";
import { foregroundOwner } from "../../platform/foreground.ts";

const LOOK_EVERY_MS = 250;

interface Watch {
  since: number;
  acted: boolean;
  /** Null where keyboard and mouse can't be heard. */
  pressed: boolean | null;
  stop: () => void;
}

let watch: Watch | null = null;

/** Begins when a run on the screen has ended: whoever works in another program now is not to be disturbed. */
export function watchPersonAfterRun(): void {
  stopWatchingPerson();
  const stopLooking = every(LOOK_EVERY_MS, look);
  const stopHearing = desktop().hearInput(heard);
  const stop = () => {
    stopLooking();
    stopHearing?.();
  };
  watch = { since: performance.now(), acted: false, pressed: stopHearing && false, stop };
}

/** Whoever presses a button of ours has come back, though the practice software is still in front. */
export function personIsBack(): void {
  if (watch) watchPersonAfterRun();
}

/** The screen changes hands. */
export function stopWatchingPerson(): void {
  watch?.stop();
  watch = null;
}

/** Whether somebody has used another program since the run on the screen ended. */
export function personActedSinceRunEnd(): "person-active" | null {
  look();
  return watch?.acted ? "person-active" : null;
}

/** Whether they need the keyboard there. A hand that comes back to the mouse, and only moves it, does not. */
export function personWorksElsewhere(): boolean {
  return watch?.pressed ?? personActedSinceRunEnd() !== null;
}

function look(): void {
  if (!watch || watch.acted) return;
  const input = desktop().lastInputAge();
  if (!input || input.ours || performance.now() - input.ms <= watch.since) return;
  watch.acted = anotherIsInFront();
}

function heard({ kind }: InputEvent): void {
  if (watch && kind !== "move") watch.pressed ||= anotherIsInFront();
}

function anotherIsInFront(): boolean {
  const front = foregroundOwner();
  return front !== null && front.pid !== process.pid;
}

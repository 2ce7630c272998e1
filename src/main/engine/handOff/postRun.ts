import { every } from "../../base/time/timing.ts";
import { desktop } from "../../platform/desktop.ts";
import { foregroundOwner } from "../../platform/foreground.ts";

const LOOK_EVERY_MS = 250;

interface Watch {
  since: number;
  acted: boolean;
  stop: () => void;
}

let watch: Watch | null = null;

/** Begins when a run on the screen has ended: whoever works in another program now is not to be disturbed. */
export function watchPersonAfterRun(): void {
  stopWatchingPerson();
  watch = { since: performance.now(), acted: false, stop: every(LOOK_EVERY_MS, look) };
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

function look(): void {
  if (!watch || watch.acted) return;
  const input = desktop().lastInputAge();
  if (!input || input.ours || performance.now() - input.ms <= watch.since) return;
  const front = foregroundOwner();
  if (!front || front.pid === process.pid) return;
  watch.acted = true;
  watch.stop();
}

// Hides Windows' own pointer while the agent's stands in its place. Nobody may ever be left without one.
import { desktop } from "../../platform/desktop.ts";

/** Undefined until it is first asked for. */
let started: boolean | undefined;
let givenUp = false;
let hidden = false;

export function systemCursorHideAvailable(): boolean {
  if (givenUp) return false;
  started ??= desktop().startMagnification();
  return started;
}

/** Whether the system pointer is hidden afterwards. A Windows that refuses once isn't asked again. */
export function setSystemCursorHidden(wish: boolean): boolean {
  if (!wish) releaseSystemCursor();
  else if (!hidden && systemCursorHideAvailable()) {
    hidden = desktop().showSystemCursor(false);
    givenUp = !hidden;
  }
  return hidden;
}

/** When Windows refuses, the pointer still counts as hidden, so that the next release tries again. */
export function releaseSystemCursor(): void {
  if (hidden) hidden = !desktop().showSystemCursor(true);
}

/** The program is ending. */
export function releaseSystemCursorForGood(): void {
  releaseSystemCursor();
  givenUp = true;
  if (started) desktop().stopMagnification();
}

import type { BrowserWindow } from "electron";
import { liveOverlayWindow, overlay } from "../current.ts";
import { setLiveCallClickThroughLock } from "../side/liveCall.ts";
import { setSnippetClickThroughLock } from "../side/snippet.ts";
import { extendSettleHold } from "../waits/settle.ts";

let locked = false;
const armed = new WeakSet<BrowserWindow>();

/** The overlay lets every click through to the practice software, except over its own controls. */
export function setOverlayMouseInteractive(interactive: boolean): void {
  overlay.pointerOverControls = interactive;
  applyMouse();
  // Whoever is reading the settle card keeps it up.
  if (interactive) extendSettleHold();
}

/** While the agent's own clicks are on their way the controls let them through as well. */
export function setOverlayClickThroughLock(lock: boolean): void {
  locked = lock;
  applyMouse();
  setLiveCallClickThroughLock(lock);
  setSnippetClickThroughLock(lock);
}

/** From a window's first show on; before that the platform has nothing to apply it to. */
export function armClickThrough(window: BrowserWindow): void {
  if (armed.has(window)) return;
  armed.add(window);
  // An unfocusable window that is hidden without it gets no clicks any more, nor does one for which it is set while hidden.
  window.webContents.setBackgroundThrottling(true);
  applyMouse();
}

export function personIsAtOverlay(): boolean {
  return takesMouse() || overlay.answerTyping;
}

function takesMouse(): boolean {
  return overlay.pointerOverControls && !locked;
}

function applyMouse(): void {
  const window = liveOverlayWindow();
  if (!window || !armed.has(window)) return;
  if (takesMouse()) window.setIgnoreMouseEvents(false);
  else window.setIgnoreMouseEvents(true, { forward: true });
}

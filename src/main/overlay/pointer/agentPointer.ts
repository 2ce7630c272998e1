// The agent's pointer: it follows the mouse during a run, and shows whose hand is on it.
import { type BrowserWindow, powerMonitor } from "electron";
import type { OverlayState } from "../../../shared/chrome/overlayState.ts";
import { log } from "../../base/log.ts";
import { getSettings } from "../../base/settings.ts";
import { every } from "../../base/time/timing.ts";
import { desktop } from "../../platform/desktop.ts";
import { PointerWindow } from "./PointerWindow.ts";
import {
  CURSOR_BASE_SIZE_DEFAULT,
  cursorScaleForBaseSize,
  decideRing,
  holdActive,
  holdDeadline,
  RING_POLL_MS,
  RING_WATCHDOG_MS,
  type RingLook,
  type RingMode,
  resolveCursorBaseSize,
  watchdogExpired,
} from "./pointerRules.ts";
import {
  releaseSystemCursor,
  releaseSystemCursorForGood,
  setSystemCursorHidden,
  systemCursorHideAvailable,
} from "./systemCursor.ts";

const CREATION_RETRY_MS = 60_000;

interface Input {
  state: OverlayState;
  ringAllowed: boolean;
}

let pointer: PointerWindow | null = null;
let stopFollowing: (() => void) | null = null;
let mode: RingMode | null = null;
let lastInput: Input | null = null;
/** Runs from the last state that showed the pointer: a run that has fallen silent mustn't keep the mouse for ever. */
let watchdog: NodeJS.Timeout | undefined;
let lastUpdateMs: number | null = null;
let holdUntilMs = 0;
let screenLocked = false;
let captureProtected = true;
/** Read once, when the pointer first shows. */
let cursorBaseSizePx: number | undefined;
let creationFailedAtMs = Number.NEGATIVE_INFINITY;
let failureTold = false;

/** Hears every state that the overlay paints. */
export function syncCursorRingToOverlay(
  state: OverlayState,
  options: { ringAllowed: boolean; isCurrentOwner: boolean },
): void {
  apply({ state, ringAllowed: options.ringAllowed }, options.isCurrentOwner);
  if (!options.isCurrentOwner) return;
  lastUpdateMs = Date.now();
  clearTimeout(watchdog);
  watchdog = setTimeout(hideCursorRing, RING_WATCHDOG_MS).unref();
}

/** Until the overlay's next state; neither the settings nor an unlock bring it back. */
export function hideCursorRing(): void {
  lastInput = null;
  lastUpdateMs = null;
  clearTimeout(watchdog);
  applyHidden();
}

/** After a change that the last state knows nothing of. */
export function reapplyCursorRing(): void {
  if (watchdogExpired(lastUpdateMs, Date.now())) hideCursorRing();
  else if (lastInput) apply(lastInput, true);
}

/** Keeps the pointer where it is while the engine takes the mouse out of its own way. */
export function holdCursorRing(on: boolean, ms?: number | null): void {
  holdUntilMs = on && mode === "driving" ? holdDeadline(Date.now(), ms) : 0;
  follow();
}

export function setAgentPointerCaptureProtection(on: boolean): void {
  if (on === captureProtected) return;
  captureProtected = on;
  pointer?.window.setContentProtection(on);
}

export function agentPointerCaptureProtected(): boolean {
  return captureProtected;
}

export function getAgentPointerWindowForShield(): BrowserWindow | null {
  return pointer?.window ?? null;
}

export function cursorRingEnabled(): boolean {
  return getSettings().appearance?.cursorRing !== false;
}

/** How the pointer stands, for whoever looks for a fault. */
export function cursorRingSnapshot() {
  const size = cursorBaseSizePx ?? CURSOR_BASE_SIZE_DEFAULT;
  return {
    visible: pointer?.isShown ?? false,
    mode,
    polling: stopFollowing !== null,
    lastUpdateMs,
    windowAlive: pointer !== null,
    cursorBaseSizePx: size,
    cursorScale: cursorScaleForBaseSize(size),
    held: holdActive(holdUntilMs, Date.now()),
  };
}

/** Once, at start-up: a run may begin while the screen is locked. */
export function watchScreenLock(): void {
  const note = (locked: boolean) => {
    screenLocked = locked;
    reapplyCursorRing();
  };
  powerMonitor.on("lock-screen", () => note(true));
  powerMonitor.on("unlock-screen", () => note(false));
}

/** The program is ending. */
export function destroyCursorRing(): void {
  hideCursorRing();
  releaseSystemCursorForGood();
}

/** Whatever goes wrong with the pointer, the run goes on. */
function apply(input: Input, isCurrentOwner: boolean): void {
  try {
    const decision = decideRing({ ...input, isCurrentOwner, enabled: cursorRingEnabled(), screenLocked });
    if (decision.action === "ignore") return;
    lastInput = input;
    if (decision.action === "show") applyVisible(decision.mode);
    else applyHidden();
  } catch (error) {
    tellOnce(`apply failed: ${error}`);
  }
}

function applyVisible(next: RingMode): void {
  mode = next;
  if (mode !== "driving") holdUntilMs = 0;
  if (!pointer) openWindow();
  follow();
  dress();
}

function applyHidden(): void {
  mode = null;
  holdUntilMs = 0;
  const window = letGo();
  if (window && !window.isDestroyed()) window.destroy();
}

/** Windows' own pointer goes only while ours can be seen in its place. */
function dress(): void {
  if (!pointer || !mode) return;
  const look = currentLook();
  pointer.show(mode, look);
  const replaces = look === "costume" && mode === "driving" && pointer.isShown;
  if (!setSystemCursorHidden(replaces) && replaces) pointer.show(mode, "contour");
}

function currentLook(): RingLook {
  return getSettings().appearance?.agentOverlay !== "card" && systemCursorHideAvailable() ? "costume" : "contour";
}

function follow(): void {
  if (!holdActive(holdUntilMs, Date.now())) pointer?.follow();
}

function openWindow(): void {
  if (performance.now() - creationFailedAtMs < CREATION_RETRY_MS) return;
  cursorBaseSizePx ??= readCursorBaseSize();
  try {
    const opened: PointerWindow = new PointerWindow(cursorScaleForBaseSize(cursorBaseSizePx), {
      onPainted: () => pointer === opened && dress(),
      onLost() {
        if (pointer !== opened) return;
        letGo();
        // The shell is still clearing a crashed page away.
        setImmediate(() => opened.window.isDestroyed() || opened.window.destroy());
      },
    });
    pointer = opened;
    opened.window.setContentProtection(captureProtected);
    opened.follow();
    stopFollowing = every(RING_POLL_MS, follow);
  } catch (error) {
    creationFailedAtMs = performance.now();
    tellOnce(`window creation failed: ${error}`);
  }
}

/** The person gets Windows' pointer back; answers the window that stood in for it. */
function letGo() {
  const window = pointer?.window;
  pointer = null;
  stopFollowing?.();
  stopFollowing = null;
  releaseSystemCursor();
  return window;
}

function readCursorBaseSize(): number {
  return resolveCursorBaseSize(
    desktop().registryValue("HKCU\\Control Panel\\Cursors", "CursorBaseSize"),
    desktop().registryValue("HKCU\\Software\\Microsoft\\Accessibility", "CursorSize"),
  );
}

function tellOnce(message: string): void {
  if (!failureTold) log("cursor-ring", message);
  failureTold = true;
}

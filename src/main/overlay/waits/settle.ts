/*
 * Keeps a settle card's wait open until a verdict, a new overlay owner, a disposal or the clock
 * ends it. An ordinary card runs on a short dwell that can be renewed up to a deadline; a
 * mandatory one runs straight to its deadline but is polled for an absent person. Every ending
 * goes through `end`, which removes timer, poll and listeners before it resolves. `active` holds
 * the latest wait, so that `extendSettleHold` can reach it from outside.
 */
import { clamp } from "../../../shared/clamp.ts";
import { every } from "../../base/time/timing.ts";
import { idleSecondsNow } from "../../platform/idleness/idle.ts";
import { currentOverlayGeneration, overlay, registerOverlayWait } from "../current.ts";
import type { Wait } from "./answers.ts";
import { presses } from "./presses.ts";

export const SETTLE_DWELL_MS = 12_000;
export const SETTLE_LEGACY_HOLD_MS = 120_000;
export const SETTLE_MAX_HOLD_MS = 2 * 60 * 60_000;
const SETTLE_ABSENT_S = 300;
const SETTLE_ABSENCE_POLL_MS = 15_000;
export const SETTLE_ACK_LINGER_MS = 1200;
export const SETTLE_SAVED_LINGER_MS = 1600;

/** "expired" is every end without a person's word. */
export interface SettleVerdict {
  kind: "approved" | "refine" | "dismissed" | "expired";
}

export interface SettleWaitOptions {
  maxHoldMs?: number;
  generation?: number;
  /** The card stays until it is answered, as long as somebody is at the computer. */
  mandatory?: boolean;
  dwellMs?: number;
}

let active: { generation: number; extend: () => void } | null = null;

/** Waits for the verdict on a settle card. */
export function awaitSettleVerdict({
  maxHoldMs = SETTLE_MAX_HOLD_MS,
  generation = currentOverlayGeneration(),
  mandatory = false,
  dwellMs = SETTLE_DWELL_MS,
}: SettleWaitOptions = {}): Wait<SettleVerdict> {
  const { promise, resolve } = Promise.withResolvers<SettleVerdict>();
  // The card's owner has already been replaced, so the wait ends before any timer or listener
  // exists.
  if (generation < currentOverlayGeneration()) {
    resolve({ kind: "expired" });
    return { promise, dispose() {} };
  }
  const hold = clampSettleHold(maxHoldMs);
  // An ordinary card gets two minutes at most, even when the caller allows more.
  const deadline = Date.now() + (mandatory ? hold : Math.min(hold, SETTLE_LEGACY_HOLD_MS));
  let timer: NodeJS.Timeout | undefined;
  const expire = () => end("expired");
  const judged = (verdict: SettleVerdict["kind"]) => {
    if (generation === currentOverlayGeneration()) end(verdict);
  };
  const stopWatchingAbsence = mandatory ? every(SETTLE_ABSENCE_POLL_MS, endWhenAbsent) : undefined;
  const unregister = registerOverlayWait(generation, expire);
  // A mandatory card has nothing to extend, as its timer already runs to the deadline.
  const wait = { generation, extend: mandatory ? () => {} : arm };
  presses.on("verdict", judged);
  active = wait;
  arm();
  return { promise, dispose: expire };

  function arm(): void {
    clearTimeout(timer);
    const left = Math.max(0, deadline - Date.now());
    // With 5 s left before the deadline, a dwell of 12 s is cut to 5 s.
    timer = setTimeout(runOut, mandatory ? left : clamp(dwellMs, 0, left));
  }

  function runOut(): void {
    // A pointer on the controls buys another dwell each time, but none past the deadline.
    if (!mandatory && overlay.pointerOverControls && Date.now() < deadline) arm();
    else expire();
  }

  function endWhenAbsent(): void {
    // An unknown idle time counts as zero, so the card stays.
    if ((idleSecondsNow() ?? 0) >= SETTLE_ABSENT_S) expire();
  }

  function end(kind: SettleVerdict["kind"]): void {
    clearTimeout(timer);
    stopWatchingAbsence?.();
    unregister();
    presses.off("verdict", judged);
    // A later card may have taken the slot, and this ending must not clear it.
    if (active === wait) active = null;
    resolve({ kind });
  }
}

/** Gives the current owner's settle card its whole dwell again; false when there is none. */
export function extendSettleHold(): boolean {
  if (active?.generation !== currentOverlayGeneration()) return false;
  active.extend();
  return true;
}

function clampSettleHold(ms: number): number {
  // NaN and Infinity become the two-hour maximum, negative values zero.
  return Number.isFinite(ms) ? clamp(ms, 0, SETTLE_MAX_HOLD_MS) : SETTLE_MAX_HOLD_MS;
}

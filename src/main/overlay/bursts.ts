import type { OverlayState } from "../../shared/overlayState.ts";

const BURST_MS = 200;
/** More than an engine has to say when one step ends and the next begins. */
const PAINTS_PER_BURST = 10;

export interface MergedPaints {
  paint(state: OverlayState): void;
  /** Paints at once what is held back. */
  flush(): void;
}

/**
 * Painting a flood of thoughts one by one would keep the program from hearing Esc. Of the running states that come
 * faster than anybody reads, only the latest is painted, a moment later; no other state waits, or is overtaken.
 */
export function mergeBursts(paintNow: (state: OverlayState) => void, isWanted: () => boolean): MergedPaints {
  let burst = { endsAtMs: 0, paints: 0 };
  let held: OverlayState | null = null;
  let timer: NodeJS.Timeout | undefined;

  function paint(state: OverlayState): void {
    const now = performance.now();
    if (state.kind !== "running") flush();
    else if (!held && now >= burst.endsAtMs) burst = { endsAtMs: now + BURST_MS, paints: 0 };
    burst.paints = state.kind === "running" ? burst.paints + 1 : 0;
    if (burst.paints <= PAINTS_PER_BURST) {
      paintNow(state);
      return;
    }
    if (!held) timer = setTimeout(flush, burst.endsAtMs - now);
    held = state;
  }

  function flush(): void {
    const state = held;
    clearTimeout(timer);
    held = null;
    if (state && isWanted()) paintNow(state);
  }

  return { paint, flush };
}

// When the agent's pointer shows, how large it is, and where its window lies.
import type { Rect } from "../../../shared/chrome/chromeGeometry.ts";
import type { OverlayState } from "../../../shared/chrome/overlayState.ts";
import { ARROW_MARGIN, agentArrowPath, arrowBoundsForScale, arrowPathForScale } from "./arrows.ts";

export const RING_POLL_MS = 16;
export const RING_WATCHDOG_MS = 300_000;
export const RING_HOLD_MAX_MS = 8000;
export const CURSOR_BASE_SIZE_DEFAULT = 32;

type Point = { x: number; y: number };

/** Whose hand is on the mouse: the agent's, or a person's. */
export type RingMode = "driving" | "paused";
/** An outline around Windows' own pointer, or the agent's arrowhead in its place. */
export type RingLook = "contour" | "costume";

export type RingDecision = { action: "ignore" | "hide"; reason: string } | { action: "show"; mode: RingMode };

interface RingFacts {
  state: OverlayState;
  isCurrentOwner: boolean;
  enabled: boolean;
  ringAllowed: boolean;
  screenLocked: boolean;
}

/** The window's bounds, where in it the tip is, and the scales of pointer and display. */
export interface PointerGeometry extends Rect {
  tipX: number;
  tipY: number;
  scale: number;
  dpi: number;
}

export function decideRing({ state, isCurrentOwner, enabled, ringAllowed, screenLocked }: RingFacts): RingDecision {
  if (!isCurrentOwner) return { action: "ignore", reason: "superseded-owner" };
  if (!enabled) return { action: "hide", reason: "setting-off" };
  if (!ringAllowed) return { action: "hide", reason: "opted-out" };
  if (screenLocked) return { action: "hide", reason: "screen-locked" };
  const mode = ringModeForState(state);
  return mode ? { action: "show", mode } : { action: "hide", reason: `state:${state.kind}` };
}

export function arrowWindowBounds(hotspot: Point, scale: number, dpi: number): PointerGeometry {
  const arrow = arrowBoundsForScale(scale);
  const margin = Math.ceil(ARROW_MARGIN * scale);
  const grid = dipGridForScale(dpi);
  const side = (length: number) => Math.ceil((Math.ceil(length) + 2 * margin) / grid) * grid;
  return {
    x: Math.round(hotspot.x) - margin,
    y: Math.round(hotspot.y) - margin,
    width: side(arrow.width),
    height: side(arrow.height),
    tipX: margin,
    tipY: margin,
    scale,
    dpi,
  };
}

export function ringPhysicalRect({ x, y, width, height }: Rect, scale: number): Rect {
  const px = (dip: number) => Math.round(dip * scale);
  return { x: px(x), y: px(y), width: px(width), height: px(height) };
}

export function cursorMoved(prev: Point | null, next: Point): boolean {
  return !prev || Math.round(prev.x) !== Math.round(next.x) || Math.round(prev.y) !== Math.round(next.y);
}

export function cursorScaleForBaseSize(size: number): number {
  return Number.isFinite(size) && size > 0 ? size / CURSOR_BASE_SIZE_DEFAULT : 1;
}

/** From the two places where Windows keeps the size of the person's pointer. */
export function resolveCursorBaseSize(cursorBaseSize: unknown, cursorSize: unknown): number {
  return cursorBaseSizeFromValue(cursorBaseSize) ?? cursorBaseSizeFromValue(cursorSize) ?? CURSOR_BASE_SIZE_DEFAULT;
}

export function watchdogExpired(lastMs: number | null, nowMs: number, limitMs = RING_WATCHDOG_MS): boolean {
  return lastMs === null || nowMs - lastMs >= limitMs;
}

export function holdDeadline(nowMs: number, ms?: number | null): number {
  return nowMs + (ms && ms > 0 ? Math.min(ms, RING_HOLD_MAX_MS) : RING_HOLD_MAX_MS);
}

/** A deadline further ahead than any hold comes of a clock that was set back. */
export function holdActive(deadlineMs: number, nowMs: number): boolean {
  return nowMs < deadlineMs && deadlineMs - nowMs <= RING_HOLD_MAX_MS;
}

/** The pointer's page has no script of its own. */
export function rendererApplyScript(mode: RingMode, { scale, tipX, tipY }: PointerGeometry, look: RingLook): string {
  return `{
    const { dataset, style } = document.documentElement;
    Object.assign(dataset, ${JSON.stringify({ mode, look })});
    style.setProperty("--windows-arrow", 'path("${arrowPathForScale(1)}")');
    style.setProperty("--agent-arrow", 'path("${agentArrowPath(1)}")');
    style.setProperty("--arrow-scale", "${scale}");
    style.setProperty("--tip-x", "${tipX}px");
    style.setProperty("--tip-y", "${tipY}px");
  }`;
}

export function ringModeForState(state: OverlayState): RingMode | null {
  if (state.kind === "question") return "paused";
  // In a demonstration the mouse is the person's all along.
  if (state.kind !== "running" || state.teach || state.finish) return null;
  return state.pausedAtMs === undefined ? "driving" : "paused";
}

/** A window whose sides are multiples of this covers whole physical pixels. */
export function dipGridForScale(dpi: number): number {
  return [1, 2, 3, 4, 5, 6, 7, 8].find((grid) => Math.abs(grid * dpi - Math.round(grid * dpi)) <= 1e-6) ?? 1;
}

/** Small numbers are steps of the slider in Windows' settings, the others pixels. */
export function cursorBaseSizeFromValue(value: unknown): number | null {
  const n = typeof value === "number" ? Math.round(value) : 0;
  if (n >= 1 && n <= 15) return CURSOR_BASE_SIZE_DEFAULT + (n - 1) * 16;
  return n >= 16 && n <= 512 ? n : null;
}

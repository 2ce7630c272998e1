import { isAbsolute } from "node:path";
import { shownText } from "../../../shared/text.ts";
import { taggedObject } from "./taggedLine.ts";

/** Lines that are meant for the overlay alone: no caller sees them and no run keeps them. */
export function isWatchLine(line: string): boolean {
  return WATCH_LINE.test(line);
}

const WATCH_LINE = /^\s*\[(?:thinking-delta|backdrop|pointer)\]/;

export function parseThinkingDelta(line: string): string | null {
  const delta = taggedObject(line, "[thinking-delta]");
  return delta && typeof delta.t === "string" ? shownText(delta.t) : null;
}

/** A picture of the screen that the engine has just written, with the part of the screen it shows in physical pixels. */
export interface BackdropEvent {
  path: string;
  x: number;
  y: number;
  w: number;
  h: number;
  seq: number;
}

export function parseBackdropEvent(line: string): BackdropEvent | null {
  const { path, x, y, w, h, seq } = taggedObject(line, "[backdrop]") ?? {};
  if (typeof path !== "string" || path.length > 1024 || path.includes("\0") || !isAbsolute(path)) return null;
  if (!isMeasure(x) || !isMeasure(y) || !isMeasure(w) || !isMeasure(h) || !isMeasure(seq)) return null;
  return w > 0 && h > 0 && seq >= 0 ? { path, x, y, w, h, seq } : null;
}

function isMeasure(value: unknown): value is number {
  return Number.isInteger(value) && Math.abs(value as number) <= 1_000_000;
}

/** How the engine wants the program's windows kept out of its screenshots. */
export type CaptureMode = { mode: "exclude" } | { mode: "shield"; reason: string };

export function parseCaptureMode(line: string): CaptureMode | null {
  const fields = /^\s*\[capture\] (.*)/s.exec(line)?.[1] ?? "";
  const mode = /(?:^|\s)mode=(exclude|shield)(?=\s|$)/.exec(fields)?.[1];
  if (mode === "exclude") return { mode };
  return mode === "shield" ? { mode, reason: /(?:^|\s)reason=(\S+)/.exec(fields)?.[1] ?? "" } : null;
}

/** The engine is about to use the mouse itself, or has done so. */
export type PointerHold = { hold: "on"; ms: number | null } | { hold: "off" };

export function parsePointerHold(line: string): PointerHold | null {
  const fields = /^\s*\[pointer\](.*)/s.exec(line)?.[1] ?? "";
  const hold = /(?:^|\s)hold=(on|off)(?=\s|$)/.exec(fields)?.[1];
  if (hold === "off") return { hold };
  const ms = Number(/(?:^|\s)ms=(\d{1,7})(?=\s|$)/.exec(fields)?.[1] ?? 0);
  return hold === "on" ? { hold, ms: ms > 0 ? ms : null } : null;
}

// What stands on the screen beside the program's own windows. The practice's desktop knows, where it was loaded.
import { setTimeout as pause } from "node:timers/promises";
import { screen } from "../workstation/screen.ts";

/** A window as it looks, and where it lies in physical screen pixels. */
export interface Face {
  rect: Electron.Rectangle;
  svg: string;
}

export interface OtherPrograms {
  /** From the back to the front. */
  faces(): Face[];
  systemCursorShown(): boolean;
  /** Where a patient's visit stands in the practice software, in physical screen pixels; null while that isn't seen. */
  placeInPms(patient: number | null): Electron.Point | null;
  /** Null shows the schedule. */
  showChart(patient: number | null): void;
}

/** The pointer goes to a patient's visit, or the practice software shows a patient's chart. Null stands for the schedule. */
export type AgentAct = { pointsAt: number | null; withinMs: number } | { shows: number | null };

const STEP_MS = 25;

export function otherPrograms(): OtherPrograms | undefined {
  return Reflect.get(globalThis, Symbol.for("corvane.practiceDesktop"));
}

export async function actInPms(act: AgentAct): Promise<void> {
  if ("shows" in act) return otherPrograms()?.showChart(act.shows);
  const place = otherPrograms()?.placeInPms(act.pointsAt);
  if (!place) return;
  const [from, to] = [screen.cursor, screen.screenToDipRect(null, { ...place, width: 1, height: 1 })];
  const steps = Math.max(1, Math.round(act.withinMs / STEP_MS));
  for (let step = 1; step <= steps; step += 1) {
    const along = (start: number, end: number) => Math.round(start + ((end - start) * step) / steps);
    screen.cursor = { x: along(from.x, to.x), y: along(from.y, to.y) };
    if (step < steps) await pause(STEP_MS);
  }
}

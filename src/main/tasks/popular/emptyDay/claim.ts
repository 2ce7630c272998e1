// When the engine is believed that a day is empty, and when the person is asked for another.
import type { PopularTaskResult } from "../../../../shared/runs/popularTasks.ts";
import { isCalendarDay } from "../../../base/time/localDay.ts";
import { countPatientRows } from "../../../engine/rows/schedule/patientRows.ts";
import type { TaskParams } from "../commandLine/params.ts";

/** The day has nobody on it, or the engine found nobody and isn't sure that it saw the day. */
export type EmptyDayAskKind = "empty" | "unconfirmed";

/** The engine's claim stands only where the rest of the run's outcome agrees with it. */
export function coerceEmptyDay(raw: unknown, run: PopularTaskResult): PopularTaskResult["emptyDay"] {
  const foundRows = (run.rowCount ?? 0) !== 0 || (run.rows?.length ?? 0) > 0;
  if (foundRows || run.partial || run.cancelled || run.scheduleReadRefusal || run.dateVerified === false) return;
  const fitting = run.success ? "confirmed" : "unconfirmed";
  return raw === fitting ? fitting : undefined;
}

interface Asking {
  params: TaskParams;
  /** A person started the run and is there to be asked. */
  canAsk: boolean;
  /** The run tries out a correction, and ends on the card that asks about that. */
  checking: boolean;
}

export function emptyDayAskKind(run: PopularTaskResult, { params, canAsk, checking }: Asking): EmptyDayAskKind | null {
  const isWanted = run.taskId === "sync-calendar" && params.askEmptyDay === true && canAsk;
  if (!isWanted || run.cancelled || run.dateVerified === false) return null;
  if (run.emptyDay === "unconfirmed") return "unconfirmed";
  const readWholeDay = run.success && !run.partial && run.mode !== "replayed" && run.rows !== undefined;
  return readWholeDay && !checking && countPatientRows(run.rows) === 0 ? "empty" : null;
}

export function emptyDayReadDate(params: TaskParams, runDay: string, expectedDate?: string): string {
  return [expectedDate, params.date].find(isCalendarDay) ?? runDay;
}

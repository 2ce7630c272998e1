// The rows that a read run left, as its caller gets them.
import { readFileSync, statSync } from "node:fs";
import { isJsonObject } from "../../../../shared/json.ts";
import type { PopularTaskId } from "../../../../shared/runs/popularTasks.ts";
import { log } from "../../../base/log.ts";
import { type EngineRow, parseJsonLines } from "../../../engine/rows/engineRow.ts";
import { normalizeCuaLedgerRows } from "../../../engine/rows/ledgerRows.ts";
import { describeJoin, joinCalendarSidecarRows } from "../../../engine/rows/schedule/calendarJoin.ts";
import { LEDGER_TASKS, SCHEDULE_GRID_TASKS } from "../taskKinds.ts";

/** The callers of these tell the person how many rows could not be read. */
const COUNTS_BROKEN_ROWS = new Set<PopularTaskId>(["read-record", "identity-enrich"]);

/** The engine's own count holds as long as none of its rows was taken out. */
export function readTaskRows(
  taskId: PopularTaskId,
  path: string,
  engineCount?: number,
): { rows: EngineRow[]; rowCount: number } {
  const written = parseJsonlRows(taskId, path);
  const rows = tidyRows(taskId, written);
  return { rows, rowCount: rows.length === written.length ? (engineCount ?? rows.length) : rows.length };
}

/** None when the engine never came to write any. A broken line is left out, or stands as an empty row to be counted. */
export function parseJsonlRows(taskId: PopularTaskId, path: string, maxBytes = Number.POSITIVE_INFINITY): EngineRow[] {
  try {
    const lines = statSync(path).size > maxBytes ? [] : parseJsonLines(readFileSync(path, "utf8"));
    return COUNTS_BROKEN_ROWS.has(taskId)
      ? lines.map((line) => (isJsonObject(line) ? line : {}))
      : lines.filter(isJsonObject);
  } catch {
    return [];
  }
}

function tidyRows(taskId: PopularTaskId, written: EngineRow[]): EngineRow[] {
  if (SCHEDULE_GRID_TASKS.has(taskId)) {
    const joined = joinCalendarSidecarRows(written);
    if (joined.identityRowCount > 0) log(`popular:${taskId}`, describeJoin(joined));
    return joined.rows;
  }
  if (!LEDGER_TASKS.has(taskId)) return written;
  const { rows, dropped, tbls, droppedTbls } = normalizeCuaLedgerRows(written);
  if (dropped > 0) {
    const kept = `kept ${rows.length} (${JSON.stringify(tbls)})`;
    const others = `dropped ${dropped} outside the tbl vocabulary (${JSON.stringify(droppedTbls)})`;
    log(`popular:${taskId}`, `ledger rows: ${kept}, ${others}`);
  }
  return rows;
}

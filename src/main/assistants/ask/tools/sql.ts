// The model's own SQL, on Open Dental's database. Only what the guard hands back is run.

import { clip } from "../../../../shared/text.ts";
import { MaybeChangedError } from "../../../adapters/openDental/connection/asGiven.ts";
import { directDbWritesAllowed } from "../../../adapters/openDental/directDb.ts";
import { openDental } from "../../../adapters/registry.ts";
import { ADDED_LIMIT, type Verdict, validateReadOnlySql, validateSingleWriteSql } from "../../sqlGuard/validate.ts";
import { DIRECT_OPEN_DENTAL } from "./adapters.ts";
import { rowsReachedBy } from "./sqlRows.ts";
import { answered, requiredText, type Tool } from "./tool.ts";
import { DECLINED, failUnsure, onceApproved } from "./writes/approval.ts";

type Row = Record<string, unknown>;

const SQL_RESULT_MAX_ROWS = 100;
const SQL_RESULT_MAX_BYTES = 64_000;

export const runQueryPmsDatabase: Tool = async (input, { adapterId }) => {
  assertDirect("query_pms_database", adapterId);
  const given = requiredText(input, "sql");
  requiredText(input, "purpose", "purpose is required — one sentence naming what the query answers");
  const sql = admitted(validateReadOnlySql(given));
  const found = await openDental.runReadOnlyQuery(sql);
  const fetched = found.slice(0, ADDED_LIMIT);
  const rows = fitted(fetched);
  const wasLimited =
    sql.endsWith(` LIMIT ${ADDED_LIMIT}`) && !/\blimit\b/i.test(given) && fetched.length >= ADDED_LIMIT;
  const notes = [
    wasLimited &&
      `LIMIT ${ADDED_LIMIT} was applied — this page may not be all matches. For a total, run SELECT COUNT(*) with the same WHERE.`,
    found.length > fetched.length &&
      `there were more than ${ADDED_LIMIT} rows: only the first ${ADDED_LIMIT} were read.`,
    rows.length < fetched.length &&
      `truncated: showing ${rows.length} of ${fetched.length} fetched rows — narrow the query (tighter WHERE, smaller LIMIT, fewer columns) if you need the rest.`,
  ];
  return answered({ rowsReturned: fetched.length, rows, note: notes.filter(Boolean).join(" ") || undefined });
};

export const runExecutePmsWrite: Tool = async (input, ctx) => {
  assertDirect("execute_pms_write", ctx.adapterId);
  assertWritesAllowed();
  const given = requiredText(input, "sql");
  const summary = requiredText(
    input,
    "summary",
    "summary is required — one plain-language sentence for the approval card",
  );
  const sql = admitted(validateSingleWriteSql(given));
  const reached = await onceApproved(
    ctx,
    () => rowsReachedBy(sql),
    ({ told }) => ({
      toolName: "execute_pms_write",
      input: { sql, summary },
      reason: summary,
      rows: { Change: clip(summary, 160), ...told },
      ifChanged: "Nothing was written: it would reach other rows now than were approved.",
    }),
  );
  if (!reached) return answered(DECLINED);
  assertWritesAllowed();

  const { affectedRows, warnings } = await openDental.runApprovedWrite(reached.kept).catch((error) => {
    if (error instanceof MaybeChangedError)
      failUnsure(ctx, `The change may have been made, wholly or in part. (${error.message})`);
    throw error;
  });
  if (affectedRows > 0) ctx.onWrite();
  const note = warnings.length > 0 ? `The database warned: ${warnings.join("; ")}. Tell the user.` : undefined;
  return answered({ applied: affectedRows > 0, affectedRows, note });
};

function assertDirect(toolName: string, adapterId: string): void {
  if (adapterId !== DIRECT_OPEN_DENTAL) throw new Error(`${toolName} only exists on the direct Open Dental connection`);
}

function assertWritesAllowed(): void {
  if (directDbWritesAllowed()) return;
  throw new Error(
    "Direct database writes are disabled on this Tarnel. The clinic enables them in Tarnel Settings; until then, changes go through the PMS itself.",
  );
}

function admitted(verdict: Verdict): string {
  if (!verdict.ok) throw new Error(`SQL rejected: ${verdict.reason}`);
  return verdict.sql;
}

/** The first rows, as many as the model has room for. */
function fitted(fetched: Row[]): Row[] {
  let rows = fetched.slice(0, SQL_RESULT_MAX_ROWS).map(withoutBlobs);
  while (JSON.stringify(rows).length > SQL_RESULT_MAX_BYTES) {
    if (rows.length === 1) {
      throw new Error(
        "a single result row exceeds the ~64KB result budget — select fewer or shorter columns (skip blob/longtext fields)",
      );
    }
    rows = rows.slice(0, Math.ceil(rows.length / 2));
  }
  return rows;
}

function withoutBlobs(row: Row): Row {
  const told = (value: unknown) => (Buffer.isBuffer(value) ? `<${value.length} bytes>` : value);
  return Object.fromEntries(Object.entries(row).map(([column, value]) => [column, told(value)]));
}

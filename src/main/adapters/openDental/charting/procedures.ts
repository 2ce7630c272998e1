import type { Database, Statements, Value } from "../connection/database.ts";
import { PROC_STATUS_C, PROC_STATUS_CN, PROC_STATUS_EC, PROC_STATUS_TP } from "../procStatus.ts";
import { EMPTY_DATE, rowNumber } from "../values.ts";
import type { ProcedureItem } from "./plan/planItems.ts";

export interface ChartedVisit {
  patNum: string;
  provNum: string;
  /** "YYYY-MM-DD". */
  day: string;
  /** "0" when the visit has no appointment. */
  aptNum: string;
  /** Rows of the chart that stand for findings of this push already. */
  usedRows: Set<string>;
}

interface ProcedureRow {
  procNum: string;
  procStatus: number;
  procFee: number;
  aptNum: string;
}

/** Writes a finding as a procedure, unless the day's chart has it. Answers what there is to say about it. */
export async function writeProcItem(
  database: Database,
  visit: ChartedVisit,
  item: ProcedureItem,
): Promise<string | undefined> {
  const written = await database.write(async (statements) => {
    const rows = await findRows(statements, visit, item);
    const row = rowFor(
      item.procStatus,
      rows.filter(({ procNum }) => !visit.usedRows.has(procNum)),
    );
    if (!row) return { procNum: await addRow(statements, visit, item) };
    const { procNum, procStatus } = row;
    if (procStatus === item.procStatus) return { procNum, detail: "already present" };
    if (procStatus === PROC_STATUS_C) {
      if (item.procStatus === PROC_STATUS_TP) throw new Error("already completed in Open Dental");
      return { procNum, detail: "already present" };
    }
    await changeStatus(statements, visit, item, row);
    return { procNum, detail: "status updated" };
  });
  visit.usedRows.add(written.procNum);
  return written.detail;
}

/** Whether the chart has the procedure with that status on that day. */
export async function hasProcedure(
  statements: Statements,
  visit: Pick<ChartedVisit, "patNum" | "day">,
  item: ProcedureItem,
): Promise<boolean> {
  const rows = await findRows(statements, visit, item);
  return rows.some(({ procStatus }) => procStatus === item.procStatus);
}

function findRows(
  statements: Statements,
  { patNum, day }: Pick<ChartedVisit, "patNum" | "day">,
  item: ProcedureItem,
): Promise<ProcedureRow[]> {
  return statements.rows<ProcedureRow>(
    `SELECT ProcNum AS procNum, ProcStatus AS procStatus, ProcFee AS procFee, AptNum AS aptNum FROM procedurelog
     WHERE PatNum = ? AND CodeNum = ? AND ToothNum = ? AND Surf = ? AND ProcDate = ? AND ProcStatus IN (1, 2, 3, 7)
     ORDER BY ProcNum DESC`,
    [patNum, item.codeNum, toothOf(item), item.surf ?? "", day],
  );
}

/** The row of the same status, else one that was completed, else one that was planned, else the newest. */
function rowFor(status: number, rows: ProcedureRow[]): ProcedureRow | undefined {
  const open = rows.filter((row) => mayTake(status, row));
  const having = (wanted: number) => open.find(({ procStatus }) => procStatus === wanted);
  return having(status) ?? having(PROC_STATUS_C) ?? having(PROC_STATUS_TP) ?? open[0];
}

/** A condition is never a treatment's row, and what was there before is not the work that staff priced or scheduled. */
function mayTake(status: number, { procStatus, procFee, aptNum }: ProcedureRow): boolean {
  if (status === PROC_STATUS_EC && procStatus === PROC_STATUS_TP) return !procFee && !rowNumber(aptNum);
  return (procStatus === PROC_STATUS_CN) === (status === PROC_STATUS_CN);
}

async function addRow(statements: Statements, visit: ChartedVisit, item: ProcedureItem): Promise<string> {
  const columns = {
    PatNum: visit.patNum,
    CodeNum: item.codeNum,
    ToothNum: toothOf(item),
    Surf: item.surf ?? "",
    ProvNum: visit.provNum,
    ProcDate: visit.day,
    DateEntryC: visit.day,
    UnitQty: 1,
    Dx: item.dx ?? 0,
    ...(await statusColumns(statements, visit, item)),
  };
  const procNum = await statements.insert(
    `INSERT INTO procedurelog (${Object.keys(columns)}) VALUES (${Object.keys(columns).map(() => "?")})`,
    Object.values(columns),
  );
  const kept = await findRows(statements, visit, item);
  if (!kept.some((row) => row.procNum === procNum && row.procStatus === item.procStatus)) {
    await statements.change("DELETE FROM procedurelog WHERE ProcNum = ?", [procNum]);
    throw new Error("did not read back");
  }
  return procNum;
}

async function changeStatus(
  statements: Statements,
  visit: ChartedVisit,
  item: ProcedureItem,
  { procNum, procFee }: ProcedureRow,
): Promise<void> {
  const columns = await statusColumns(statements, visit, item, procFee);
  // Staff may complete it at this very moment.
  await statements.change(
    `UPDATE procedurelog SET ${Object.keys(columns).map((column) => `${column} = ?`)}
     WHERE ProcNum = ? AND ProcStatus <> ${PROC_STATUS_C}`,
    [...Object.values(columns), procNum],
  );
  const [row] = await statements.rows<{ procStatus: number }>(
    "SELECT ProcStatus AS procStatus FROM procedurelog WHERE ProcNum = ?",
    [procNum],
  );
  if (row?.procStatus !== item.procStatus) throw new Error("status update did not read back");
}

/**
 * What changes with the status: a completed procedure has a fee, an appointment and a day on which it was done. A fee that
 * was agreed when it was planned holds.
 */
async function statusColumns(
  statements: Statements,
  { patNum, provNum, aptNum, day }: ChartedVisit,
  { codeNum, procStatus }: ProcedureItem,
  agreedFee = 0,
): Promise<Record<string, Value>> {
  const completed = procStatus === PROC_STATUS_C;
  return {
    ProcStatus: procStatus,
    ProcFee: completed ? agreedFee || (await feeFor(statements, codeNum, patNum, provNum)) : 0,
    AptNum: completed ? aptNum : "0",
    DateComplete: completed ? day : EMPTY_DATE,
    DateTP: procStatus === PROC_STATUS_TP ? day : EMPTY_DATE,
  };
}

/** By the patient's fee schedule, else the provider's; the fee for the whole practice comes first. 0 without one. */
async function feeFor(statements: Statements, codeNum: number, patNum: string, provNum: string): Promise<number> {
  const [fee] = await statements
    .rows<{ amount: number }>(
      `SELECT Amount AS amount FROM fee
       WHERE CodeNum = ? AND FeeSched = COALESCE(
         NULLIF((SELECT FeeSched FROM patient WHERE PatNum = ?), 0),
         NULLIF((SELECT FeeSched FROM provider WHERE ProvNum = ?), 0))
       ORDER BY ClinicNum, ProvNum LIMIT 1`,
      [codeNum, patNum, provNum],
    )
    .catch(() => []);
  return Math.max(0, fee?.amount ?? 0);
}

function toothOf({ toothUni }: ProcedureItem): string {
  return String(toothUni ?? "");
}

import type { Statements } from "../connection/database.ts";
import { PROC_STATUS_TPI } from "../procStatus.ts";
import type { ChartedVisit } from "./chartedVisit.ts";
import type { ProcedureCodeInfo } from "./plan/fittingCodes.ts";
import type { ProcedureItem } from "./plan/planItems.ts";
import { type CodeRow, codeOf } from "./practiceCodes.ts";

/** A procedure of the chart, whoever wrote it. */
export interface ChartRow {
  procNum: string;
  codeNum: string;
  code: ProcedureCodeInfo;
  surf: string;
  status: number;
  day: string;
  fee: number;
  aptNum: string;
  /** Empty as Open Dental leaves dates empty, like the next. */
  plannedOn: string;
  /** Stays when the row is deleted, unless that happens on the same day. */
  completedOn: string;
  /** Entered by a program, and by nobody of the staff. */
  isOurs: boolean;
}

/** All that the chart has on the finding's tooth; for a denture, all that is on no tooth. */
export async function readRows(
  statements: Statements,
  { patNum, aptNum }: Pick<ChartedVisit, "patNum" | "aptNum">,
  { toothUni, codeNum }: ProcedureItem,
): Promise<ChartRow[]> {
  // All columns, since an old Open Dental has no SecUserNumEntry. There a price counts as staff's.
  const rows = await statements.rows<Omit<ChartRow, "code"> & CodeRow & { SecUserNumEntry?: string }>(
    `SELECT pl.*, pl.ProcNum AS procNum, pl.CodeNum AS codeNum, pl.Surf AS surf, pl.ProcStatus AS status, pl.ProcDate AS day,
       pl.ProcFee AS fee, pl.AptNum AS aptNum, pl.DateTP AS plannedOn, pl.DateComplete AS completedOn,
       pc.ProcCode, pc.Descript, pc.AbbrDesc, pc.ProcCat, pc.TreatArea, pc.PaintType
     FROM procedurelog pl JOIN procedurecode pc ON pc.CodeNum = pl.CodeNum
     WHERE pl.PatNum = ? AND pl.ToothNum = ?
     ORDER BY pl.AptNum = ? DESC, pl.ProcStatus = ${PROC_STATUS_TPI}, pl.CodeNum = ? DESC, pl.ProcNum DESC`,
    [patNum, String(toothUni ?? ""), aptNum ?? null, codeNum],
  );
  return rows.map((row) => ({
    ...row,
    code: codeOf(row),
    isOurs: row.SecUserNumEntry === undefined ? !row.fee : row.SecUserNumEntry === "0",
  }));
}

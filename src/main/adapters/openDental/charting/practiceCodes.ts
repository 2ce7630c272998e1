import type { Statements } from "../connection/database.ts";
import { ifRefused } from "../connection/exchange.ts";
import type { ProcedureCodeInfo } from "./plan/fittingCodes.ts";

export type CodeRow = { [Column in "CodeNum" | "ProcCode" | "Descript" | "AbbrDesc"]: string | null } & {
  [Column in "ProcCat" | "TreatArea" | "PaintType"]: unknown;
};

/** The practice's own list of procedures, as it is now and in the server's order. */
export async function discoverProcedureCodes(statements: Statements): Promise<ProcedureCodeInfo[]> {
  const rows = await statements.rows<CodeRow>(
    "SELECT CodeNum, ProcCode, Descript, AbbrDesc, ProcCat, TreatArea, PaintType FROM procedurecode",
  );
  // Practices hide what insurers no longer take.
  const hidden = await statements
    .rows<{ DefNum: string }>("SELECT DefNum FROM definition WHERE IsHidden = 1")
    .catch(ifRefused([]));
  const isHidden = ({ ProcCat }: CodeRow) => hidden.some(({ DefNum }) => DefNum === String(ProcCat));
  const codes = rows.map((row) => ({ ...codeOf(row), isHidden: isHidden(row) }));
  // A rounded number would chart another procedure; without the code the finding goes into the note.
  return codes.filter(({ codeNum }) => Number.isSafeInteger(codeNum));
}

export function codeOf(row: CodeRow): ProcedureCodeInfo {
  return {
    codeNum: Number(row.CodeNum),
    procCode: row.ProcCode ?? "",
    descript: row.Descript ?? "",
    abbrDesc: row.AbbrDesc ?? "",
    procCat: Number(row.ProcCat) || 0,
    treatArea: Number(row.TreatArea) || 0,
    paintType: Number(row.PaintType) || 0,
  };
}

interface DiagnosisDefs {
  caries?: number;
}

/** The practice's numbers for the diagnoses that charted conditions carry. */
export async function discoverDiagnosisDefs(statements: Statements): Promise<DiagnosisDefs> {
  const diagnoses = await statements
    .rows<{ DefNum: string; ItemName: string | null }>(
      `SELECT DefNum, ItemName FROM definition
       WHERE IsHidden = 0 AND Category = (SELECT Category FROM definition WHERE ItemName = 'Caries' LIMIT 1)`,
    )
    .catch(ifRefused([]));
  const named = (words: RegExp) => diagnoses.find(({ ItemName }) => words.test(ItemName?.trim() ?? ""));
  const caries = Number((named(/^caries$/i) ?? named(/^caries\b/i))?.DefNum);
  return caries > 0 && Number.isSafeInteger(caries) ? { caries } : {};
}

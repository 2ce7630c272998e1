import type { Statements } from "./connection/database.ts";
import { PAT_STATUS_DELETED, rowOfId } from "./values.ts";

export interface RecordOwner {
  patNum: string;
  /** "0" without a primary provider. */
  priProv: string;
}

/** Whose record is written. What is written for nobody, or for a patient who was deleted, no one would ever see. */
export async function findRecordOwner(statements: Statements, patientExternalId: string): Promise<RecordOwner> {
  const patNum = rowOfId(patientExternalId);
  if (!patNum) throw new Error("Invalid patientExternalId — must be a positive Open Dental PatNum");
  const [owner] = await statements.rows<RecordOwner>(
    `SELECT PatNum AS patNum, PriProv AS priProv FROM patient WHERE PatNum = ? AND PatStatus <> ${PAT_STATUS_DELETED}`,
    [patNum],
  );
  if (!owner) throw new Error(`No patient with PatNum=${patNum}`);
  return owner;
}

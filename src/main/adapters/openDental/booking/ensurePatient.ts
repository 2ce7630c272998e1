import type { Database, Statements, Value } from "../connection/database.ts";
import { EMPTY_DATE, isRealDay, PAT_STATUS_DECEASED, PAT_STATUS_DELETED, rowNumber, rowToWrite } from "../values.ts";

export interface PatientToBook {
  firstName: string;
  lastName: string;
  /** "YYYY-MM-DD"; anything else is passed over. */
  birthdate?: string;
  /** What the caller knows the patient by. Tells namesakes apart where it is Open Dental's own number. */
  patientId?: string;
}

export interface EnsurePatientResult {
  externalId: string;
  created: boolean;
}

/** Finds the patient of that name, or adds one. Never guesses between two people. */
export async function ensurePatient(database: Database, person: PatientToBook): Promise<EnsurePatientResult> {
  const firstName = person.firstName.trim();
  const lastName = person.lastName.trim();
  if (!firstName || !lastName) throw new Error("ensurePatient: first and last name are required");
  const born = person.birthdate?.trim() ?? "";
  const birthdate = isRealDay(born) ? born : null;

  const result = await database.write(async (statements) => {
    const namesakes = await findNamesakes(statements, `${firstName} ${lastName}`, birthdate);
    const knownAs = rowToWrite(person.patientId ?? "");
    const known = theOneMeant(namesakes, knownAs);
    if (!known && knownAs) await refuseSecondChart(statements, knownAs);
    const patNum = known ?? (await addPatient(statements, firstName, lastName, birthdate));
    await statements.change("UPDATE patient SET Guarantor = PatNum WHERE PatNum = ? AND Guarantor = 0", [patNum]);
    return { externalId: patNum, created: known === null };
  });
  // Open Dental manages without a primary provider, so a booking does not fail for one.
  await assignPrimaryProvider(database, result.externalId).catch(() => {});
  return result;
}

interface Namesake {
  PatNum: string;
  PatStatus: number;
}

/** By the whole name, since nobody can tell from "Maria Da Silva" where the last name begins. */
async function findNamesakes(statements: Statements, name: string, birthdate: string | null): Promise<Namesake[]> {
  const born: Value[] = birthdate ? [birthdate] : [];
  return statements.rows<Namesake>(
    `SELECT PatNum, PatStatus FROM patient
     WHERE LOWER(CONCAT(TRIM(FName), ' ', TRIM(LName))) = LOWER(?) AND PatStatus <> ${PAT_STATUS_DELETED}
       ${birthdate ? "AND Birthdate = ?" : ""}`,
    [name, ...born],
  );
}

function theOneMeant(namesakes: Namesake[], knownAs: string | null): string | null {
  const active = namesakes.filter(({ PatStatus }) => PatStatus === 0);
  const candidates = active.length > 0 ? active : namesakes;
  if (candidates.length === 0) return null;
  const meant = candidates.length === 1 ? candidates[0] : candidates.find(({ PatNum }) => PatNum === knownAs);
  if (!meant) throw new Error(`ensurePatient: ${candidates.length} patients have that name`);
  if (meant.PatStatus === PAT_STATUS_DECEASED) throw new Error("ensurePatient: the patient of that name has died");
  return meant.PatNum;
}

/** Whom the caller knows by number has a chart, though perhaps under another name or birth date. */
async function refuseSecondChart(statements: Statements, patNum: string): Promise<void> {
  const [patient] = await statements.rows(
    `SELECT PatNum FROM patient WHERE PatNum = ? AND PatStatus <> ${PAT_STATUS_DELETED}`,
    [patNum],
  );
  if (patient) throw new Error(`ensurePatient: patient ${patNum} goes by another name or birth date`);
}

async function addPatient(
  statements: Statements,
  firstName: string,
  lastName: string,
  birthdate: string | null,
): Promise<string> {
  const patNum = await statements.insert(
    "INSERT INTO patient (LName, FName, Birthdate, PatStatus) VALUES (?, ?, ?, 0)",
    [lastName, firstName, birthdate ?? EMPTY_DATE],
  );
  const kept = await findNamesakes(statements, `${firstName} ${lastName}`, birthdate);
  if (!kept.some(({ PatNum }) => PatNum === patNum)) {
    await statements.change("DELETE FROM patient WHERE PatNum = ?", [patNum]);
    throw new Error("ensurePatient: the database can't hold that name whole");
  }
  return patNum;
}

async function assignPrimaryProvider(database: Database, patNum: string): Promise<void> {
  const [provider] = await database.rows<{ ProvNum: string }>("SELECT ProvNum FROM provider ORDER BY ProvNum LIMIT 1");
  const provNum = rowNumber(provider?.ProvNum ?? null);
  if (provNum) {
    await database.change("UPDATE patient SET PriProv = ? WHERE PatNum = ? AND PriProv = 0", [provNum, patNum]);
  }
}

import type { Database, Statements, Value } from "../connection/database.ts";
import { EMPTY_DATE, isRealDay, PAT_STATUS_DECEASED, PAT_STATUS_DELETED, rowNumber, rowOfId } from "../values.ts";

export interface PatientToBook {
  firstName: string;
  lastName: string;
  /** "YYYY-MM-DD". */
  birthdate?: string;
  /** What the caller knows the patient by. Where it is the number of a patient on file, nobody else is meant. */
  patientId?: string;
}

export interface EnsurePatientResult {
  externalId: string;
  created: boolean;
}

/** Finds the patient of that name, or adds one. Never guesses between two people. */
export async function ensurePatient(database: Database, person: PatientToBook): Promise<EnsurePatientResult> {
  const firstName = asTyped(person.firstName);
  const lastName = asTyped(person.lastName);
  if (!firstName || !lastName) throw new Error("ensurePatient: first and last name are required");
  const birthdate = person.birthdate?.trim() || null;
  if (birthdate && !isRealDay(birthdate)) throw new Error("ensurePatient: no calendar has that birth date");

  const result = await database.write(async (statements) => {
    const namesakes = await findNamesakes(statements, `${firstName} ${lastName}`, birthdate);
    const known = theOneMeant(namesakes, await numberOnFile(statements, person.patientId));
    if (known?.PatStatus === PAT_STATUS_DECEASED) throw new Error("ensurePatient: the patient of that name has died");
    const patNum = known?.PatNum ?? (await addPatient(statements, firstName, lastName, birthdate));
    await statements.change("UPDATE patient SET Guarantor = PatNum WHERE PatNum = ? AND Guarantor = 0", [patNum]);
    return { externalId: patNum, created: !known };
  });
  // Open Dental manages without a primary provider, so a booking does not fail for one.
  await assignPrimaryProvider(database, result.externalId).catch(() => {});
  return result;
}

/** As a clinic's keyboard writes a name: "é" in one piece, and a straight apostrophe. */
function asTyped(name: string): string {
  return name.trim().normalize("NFC").replaceAll("’", "'");
}

interface Namesake {
  PatNum: string;
  PatStatus: number;
}

/**
 * By the whole name, since nobody can tell from "Maria Da Silva" where the last name begins. This collation also finds a
 * name that somebody pasted with its accents apart.
 */
async function findNamesakes(statements: Statements, name: string, birthdate: string | null): Promise<Namesake[]> {
  const born: Value[] = birthdate ? [birthdate] : [];
  return statements.rows<Namesake>(
    `SELECT PatNum, PatStatus FROM patient
     WHERE REPLACE(CONVERT(CONCAT(TRIM(FName), ' ', TRIM(LName)) USING utf8mb4), '’', '''') COLLATE utf8mb4_unicode_ci = ?
       AND PatStatus <> ${PAT_STATUS_DELETED}
       ${birthdate ? "AND Birthdate = ?" : ""}`,
    [name, ...born],
  );
}

async function numberOnFile(statements: Statements, patientId = ""): Promise<string | undefined> {
  const patNum = rowOfId(patientId);
  if (!patNum) return undefined;
  const [patient] = await statements.rows<{ PatNum: string }>(
    `SELECT PatNum FROM patient WHERE PatNum = ? AND PatStatus <> ${PAT_STATUS_DELETED}`,
    [patNum],
  );
  return patient?.PatNum;
}

/** Whom the caller knows by number, or nobody: neither a namesake nor a second chart. Without one, the active go first. */
function theOneMeant(namesakes: Namesake[], knownAs: string | undefined): Namesake | undefined {
  if (knownAs) {
    const numbered = namesakes.find(({ PatNum }) => PatNum === knownAs);
    if (!numbered) throw new Error(`ensurePatient: patient ${knownAs} goes by another name or birth date`);
    return numbered;
  }
  const active = namesakes.filter(({ PatStatus }) => PatStatus === 0);
  const candidates = active.length > 0 ? active : namesakes;
  if (candidates.length > 1) throw new Error(`ensurePatient: ${candidates.length} patients have that name`);
  return candidates[0];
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

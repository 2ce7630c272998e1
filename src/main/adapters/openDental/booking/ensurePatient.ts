import type { Database, Statements, Value } from "../connection/database.ts";
import { EMPTY_DATE, isRealDay, leadingNumber, rowNumber } from "../values.ts";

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
    const known = theOneMeant(namesakes, person.patientId);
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

const DELETED = 4;

/** By the whole name, since nobody can tell from "Maria Da Silva" where the last name begins. */
async function findNamesakes(statements: Statements, name: string, birthdate: string | null): Promise<Namesake[]> {
  const born: Value[] = birthdate ? [birthdate] : [];
  return statements.rows<Namesake>(
    `SELECT PatNum, PatStatus FROM patient
     WHERE LOWER(CONCAT(TRIM(FName), ' ', TRIM(LName))) = LOWER(?) AND PatStatus <> ${DELETED}
       ${birthdate ? "AND Birthdate = ?" : ""}`,
    [name, ...born],
  );
}

function theOneMeant(namesakes: Namesake[], patientId = ""): string | null {
  const active = namesakes.filter(({ PatStatus }) => PatStatus === 0);
  const candidates = active.length > 0 ? active : namesakes;
  const [first, ...others] = candidates;
  if (!first) return null;
  if (others.length === 0) return first.PatNum;
  const meant = /^\d+$/.test(patientId) && candidates.find(({ PatNum }) => PatNum === leadingNumber(patientId));
  if (!meant) throw new Error(`ensurePatient: ${candidates.length} patients have that name`);
  return meant.PatNum;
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

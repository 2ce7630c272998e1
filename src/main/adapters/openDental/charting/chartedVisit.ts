import type { OdontogramPayload } from "../../../../shared/records/writes.ts";
import type { Database } from "../connection/database.ts";
import { ifRefused } from "../connection/exchange.ts";
import { resolveVisitAppointment } from "../notes/visitAppointment.ts";
import { rowNumber } from "../values.ts";
import { hasInsurance } from "./estimates.ts";
import type { OdontogramWritePlan } from "./plan/writePlan.ts";

/** The visit whose findings are written. */
export interface ChartedVisit {
  patNum: string;
  /** "YYYY-MM-DD". */
  day: string;
  aptNum?: string;
  /** What was done in the visit is its appointment's. */
  ofTreatment: ProviderAndClinic;
  /** What was only found or planned is the patient's. */
  ofFindings: ProviderAndClinic;
  /** Whether the patient has insurance. Absent where an old Open Dental, or the login, doesn't tell. */
  isInsured?: boolean;
  /** Rows of the chart that stand for findings of this push already. */
  usedRows: Set<string>;
}

/** "0" for none. */
interface ProviderAndClinic {
  provNum: string;
  clinicNum: string;
}

export async function findVisit(
  database: Database,
  { patNum, encounterDate }: OdontogramWritePlan,
  { appointmentExternalId, encounterStartsAt }: OdontogramPayload,
): Promise<ChartedVisit> {
  const visit = { encounterDate, appointmentExternalId, encounterStartsAt };
  const appointment = await resolveVisitAppointment(database, patNum, visit).catch(ifRefused(null));
  const provNum = (await findProvider(database, patNum).catch(ifRefused(null))) ?? "0";
  const clinics = await findClinics(database, patNum, appointment?.aptNum).catch(ifRefused(undefined));
  return {
    patNum,
    day: encounterDate,
    aptNum: appointment?.aptNum,
    ofTreatment: {
      provNum: rowNumber(appointment?.provNum ?? null) ?? provNum,
      clinicNum: clinics?.ofVisit ?? "0",
    },
    ofFindings: { provNum, clinicNum: clinics?.ofPatient ?? "0" },
    isInsured: await hasInsurance(database, patNum).catch(ifRefused(undefined)),
    usedRows: new Set(),
  };
}

/** The patient's own provider, else the practice's first. */
async function findProvider(database: Database, patNum: string): Promise<string> {
  const [found] = await database.rows<{ provNum: string }>(
    `SELECT COALESCE(NULLIF((SELECT PriProv FROM patient WHERE PatNum = ?), 0), MIN(ProvNum), 0) AS provNum
     FROM provider`,
    [patNum],
  );
  return found?.provNum ?? "0";
}

/** A claim holds the work of one clinic only, so what was done in the visit is in the appointment's. */
async function findClinics(
  database: Database,
  patNum: string,
  aptNum = "0",
): Promise<{ ofPatient: string; ofVisit: string } | undefined> {
  const [clinics] = await database.rows<{ ofPatient: string; ofVisit: string }>(
    `SELECT ClinicNum AS ofPatient,
       COALESCE((SELECT ClinicNum FROM appointment WHERE AptNum = ?), ClinicNum) AS ofVisit
     FROM patient WHERE PatNum = ?`,
    [aptNum, patNum],
  );
  return clinics;
}

import type { OdontogramPayload } from "../../../../shared/records/writes.ts";
import type { Database } from "../connection/database.ts";
import { ifRefused } from "../connection/exchange.ts";
import { resolveVisitAppointment } from "../notes/visitAppointment.ts";
import { clinicOf } from "../recordOwner.ts";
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
  const provNum = await providerOf(database, patNum);
  const clinicNum = await clinicOf(database, patNum);
  return {
    patNum,
    day: encounterDate,
    aptNum: appointment?.AptNum,
    // A claim holds the work of one clinic only.
    ofTreatment: {
      provNum: rowNumber(appointment?.ProvNum) ?? provNum,
      clinicNum: appointment?.ClinicNum ?? clinicNum,
    },
    ofFindings: { provNum, clinicNum },
    isInsured: await hasInsurance(database, patNum).catch(ifRefused(undefined)),
    usedRows: new Set(),
  };
}

/** The patient's own provider, else the practice's first. */
async function providerOf(database: Database, patNum: string): Promise<string> {
  const [found] = await database
    .rows<{ provNum: string }>(
      `SELECT COALESCE(NULLIF((SELECT PriProv FROM patient WHERE PatNum = ?), 0), MIN(ProvNum), 0) AS provNum
       FROM provider`,
      [patNum],
    )
    .catch(ifRefused([]));
  return found?.provNum ?? "0";
}

import type { OperatoryColumn, ProviderRosterEntry, ScheduleRoster } from "../../../../shared/records/schedule.ts";
import type { Database } from "../connection/database.ts";
import { optionalSchemaAvailable, SCHEDULE_ROSTER_OPTIONAL_SCHEMA } from "../connection/schema.ts";
import { filled, joinName, rowNumber } from "../values.ts";

/** The columns of the schedule and who works in them, as Open Dental orders them. */
export async function listScheduleRoster(database: Database): Promise<ScheduleRoster> {
  if (!(await optionalSchemaAvailable(database, SCHEDULE_ROSTER_OPTIONAL_SCHEMA))) {
    return {
      operatories: [],
      providers: [],
      available: false,
      detail:
        "This Open Dental database does not expose the operatory / provider columns the schedule layout is read from.",
    };
  }
  const operatories = await database.rows<OperatoryRow>(
    `SELECT OperatoryNum, OpName, Abbrev, ItemOrder, IsHygiene, ProvDentist, ProvHygienist FROM operatory
     WHERE IsHidden = 0 ORDER BY ItemOrder, OperatoryNum`,
  );
  const providers = await database.rows<ProviderRow>(
    `SELECT ProvNum, FName, LName, Suffix, Abbr, ItemOrder, IsSecondary FROM provider
     WHERE IsHidden = 0 ORDER BY ItemOrder, ProvNum`,
  );
  return {
    operatories: operatories.map(rowToOperatoryColumn),
    providers: providers.map(rowToProviderRosterEntry),
    available: true,
    ...(operatories.length === 0 && { detail: "This Open Dental database has no visible operatories." }),
  };
}

export interface OperatoryRow {
  OperatoryNum: string;
  OpName: string | null;
  Abbrev: string | null;
  ItemOrder: number | null;
  IsHygiene: number | null;
  ProvDentist: string | null;
  ProvHygienist: string | null;
}

export function rowToOperatoryColumn(row: OperatoryRow): OperatoryColumn {
  const abbrev = filled(row.Abbrev);
  return {
    externalId: row.OperatoryNum,
    name: filled(row.OpName) ?? abbrev ?? `Op ${row.OperatoryNum}`,
    abbrev,
    order: row.ItemOrder ?? 0,
    isHygiene: row.IsHygiene === 1,
    dentistExternalId: rowNumber(row.ProvDentist),
    hygienistExternalId: rowNumber(row.ProvHygienist),
  };
}

interface ProviderRow {
  ProvNum: string;
  FName: string | null;
  LName: string | null;
  Suffix: string | null;
  Abbr: string | null;
  ItemOrder: number | null;
  IsSecondary: number | null;
}

function rowToProviderRosterEntry(row: ProviderRow): ProviderRosterEntry {
  const name = joinName(row.FName, row.LName);
  const suffix = filled(row.Suffix);
  const abbr = filled(row.Abbr);
  return {
    externalId: row.ProvNum,
    name: name ? [name, suffix].filter(Boolean).join(", ") : (abbr ?? `Provider ${row.ProvNum}`),
    abbr,
    order: row.ItemOrder ?? 0,
    role: row.IsSecondary === 1 ? "hygienist" : "dentist",
  };
}

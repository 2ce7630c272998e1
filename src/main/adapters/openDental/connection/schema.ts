import type { Database, Statements, Value } from "./database.ts";

/** The columns that reads and writes need, by table, named as Open Dental names them. */
type Schema = Record<string, readonly string[]>;

/** Without these there is no Open Dental to talk to. */
export const REQUIRED_SCHEMA = {
  patient: [
    "PatNum",
    "LName",
    "FName",
    "MiddleI",
    "Preferred",
    "Birthdate",
    "Gender",
    "Email",
    "HmPhone",
    "WkPhone",
    "WirelessPhone",
    "PatStatus",
    "DateTStamp",
  ],
  appointment: ["AptNum", "PatNum", "AptDateTime", "AptStatus", "ProvNum", "Note", "Op", "ProvHyg", "IsHygiene"],
  commlog: ["CommlogNum", "PatNum", "CommDateTime", "CommType", "Mode_", "SentOrReceived", "Note", "DateTStamp"],
  operatory: ["OperatoryNum", "OpName", "Abbrev"],
  provider: ["ProvNum", "FName", "LName", "Abbr"],
} satisfies Schema;

export const SCHEDULE_ROSTER_OPTIONAL_SCHEMA: Schema = {
  operatory: ["OperatoryNum", "OpName", "Abbrev", "ItemOrder", "IsHidden", "ProvDentist", "ProvHygienist", "IsHygiene"],
  provider: ["ProvNum", "FName", "LName", "Suffix", "Abbr", "ItemOrder", "IsHidden", "IsSecondary"],
};

export const HIDDEN_PROVIDER_OPTIONAL_SCHEMA: Schema = { provider: ["IsHidden"] };

export const TENDWELL_OPTIONAL_SCHEMA: Schema = {
  recall: ["PatNum", "RecallTypeNum", "DateDue", "RecallInterval", "IsDisabled"],
  recalltype: ["RecallTypeNum", "Description"],
};

export const CHART_OPTIONAL_SCHEMA: Schema = {
  procedurelog: ["ProcNum", "PatNum", "ProcDate", "ProcStatus", "CodeNum", "ToothNum", "Surf", "ProvNum"],
  procedurecode: ["CodeNum", "ProcCode", "Descript", "TreatArea", "PaintType"],
};

export const TOOTHINITIAL_OPTIONAL_SCHEMA: Schema = { toothinitial: ["PatNum", "ToothNum", "InitialType"] };

export const PROCNOTE_OPTIONAL_SCHEMA: Schema = {
  procnote: ["ProcNoteNum", "PatNum", "ProcNum", "EntryDateTime", "Note"],
};

export const PERIO_OPTIONAL_SCHEMA: Schema = {
  perioexam: ["PerioExamNum", "PatNum", "ExamDate", "Note"],
  periomeasure: [
    "PerioExamNum",
    "SequenceType",
    "IntTooth",
    "ToothValue",
    "MBvalue",
    "Bvalue",
    "DBvalue",
    "MLvalue",
    "Lvalue",
    "DLvalue",
  ],
};

export interface SchemaProbe {
  missing: { table: string; column: string }[];
  /** What the database has instead, by table. */
  available: Map<string, string[]>;
}

export async function probeRequiredSchema(database: Database): Promise<SchemaProbe> {
  return compareSchema(database, REQUIRED_SCHEMA);
}

/** Whether the database holds every table and column that a read of its own needs. Asked anew at each read. */
export async function optionalSchemaAvailable(database: Database, schema: Schema): Promise<boolean> {
  return (await compareSchema(database, schema)).missing.length === 0;
}

async function compareSchema(database: Database, schema: Schema): Promise<SchemaProbe> {
  const available = await columnsOf(database, Object.keys(schema));
  const missing = Object.entries(schema).flatMap(([table, columns]) =>
    columns.filter((column) => !available.get(table)?.includes(column)).map((column) => ({ table, column })),
  );
  return { missing, available };
}

async function columnsOf(statements: Statements, tables: string[]): Promise<Map<string, string[]>> {
  const found = new Map(tables.map((table) => [table, [] as string[]]));
  if (tables.length === 0) return found;
  const columns = await statements.rows<{ tableName: string; columnName: string }>(
    `SELECT TABLE_NAME AS tableName, COLUMN_NAME AS columnName FROM information_schema.columns
     WHERE TABLE_SCHEMA = DATABASE() AND TABLE_NAME IN (${tables.map(() => "?")})
     ORDER BY TABLE_NAME, ORDINAL_POSITION`,
    tables,
  );
  for (const { tableName, columnName } of columns) found.get(tableName)?.push(columnName);
  return found;
}

/** Answers the new row's number. Of the `newer` columns it fills those that this Open Dental has. */
export async function insertRow(
  statements: Statements,
  table: string,
  columns: Record<string, Value>,
  newer?: Record<string, Value>,
): Promise<string> {
  const there = newer && (await columnsOf(statements, [table])).get(table);
  const known = Object.entries(newer ?? {}).filter(([column]) => there?.includes(column));
  const filled = { ...columns, ...Object.fromEntries(known) };
  return statements.insert(
    `INSERT INTO ${table} (${Object.keys(filled)}) VALUES (${Object.keys(filled).map(() => "?")})`,
    Object.values(filled),
  );
}

const COLUMNS_SHOWN = 60;

/** For the person who set the connection up: what was expected, and what is there. */
export function formatSchemaError({ missing, available }: SchemaProbe): string {
  const lines = [`Schema mismatch — Tarnel couldn't find ${missing.length} expected column(s):`];
  for (const [table, gaps] of Map.groupBy(missing, (gap) => gap.table)) {
    lines.push(`  • ${table}: missing ${gaps.map((gap) => gap.column).join(", ")}`);
    const there = available.get(table) ?? [];
    const more = there.length > COLUMNS_SHOWN ? ` …(+${there.length - COLUMNS_SHOWN} more)` : "";
    lines.push(
      there.length === 0
        ? `      ${table} table not found in this database`
        : `      actually has: ${there.slice(0, COLUMNS_SHOWN).join(", ")}${more}`,
    );
  }
  return lines.join("\n");
}

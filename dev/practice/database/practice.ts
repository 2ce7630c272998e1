/*
 * Creates a MariaDB database that holds the invented practice of day.ts and answers the login that
 * reaches it. One entry point starts a server for itself and hands back the way to stop it; the
 * other works on a server that already runs, so several databases can share one. Each creation
 * loads schema.sql first, then writes the rows that contents() works out at that moment, table by
 * table through insert(). Ids written by hand in those rows have to match the ones in day.ts.
 */
import { readFileSync } from "node:fs";
import mysql, { type Connection } from "mysql2/promise";
import { dayFromToday, OPERATORIES, PATIENTS, PROVIDERS, VISITS } from "../day.ts";
import { type DatabaseLogin, type DatabaseServer, startDatabaseServer } from "./server.ts";

/** The practice's database for a program that somebody tries out. */
export async function startPracticeDatabase(): Promise<{ login: DatabaseLogin; stop(): Promise<void> }> {
  const server = await startDatabaseServer();
  // `stop` is handed on without its object, which works because it doesn't use `this`.
  return { login: await createPractice(server.login, "practice"), stop: server.stop };
}

/** A database of its own with the practice in it: its people, their visits and their charts. */
export async function createPractice(server: DatabaseServer["login"], database: string): Promise<DatabaseLogin> {
  // The login names no database, since the new one doesn't exist yet. multipleStatements lets the
  // whole of schema.sql go out as one query.
  const connection = await mysql.createConnection({ ...server, multipleStatements: true });
  try {
    await connection.query("SET SESSION sql_mode = ''");
    // A name already taken fails here, so the caller has to bring a new one; testPractice() adds
    // random hex to its name.
    await connection.query("CREATE DATABASE ?? CHARACTER SET utf8mb4", [database]);
    await connection.changeUser({ ...server, database });
    // changeUser resets the session and sql_mode with it, so the mode has to be emptied again. A
    // strict mode would refuse the "" that insert() puts into numeric columns.
    await connection.query("SET SESSION sql_mode = ''");
    await connection.query(readFileSync(new URL("schema.sql", import.meta.url), "utf8"));
    for (const [table, rows] of Object.entries(contents())) await insert(connection, table, rows);
  } finally {
    await connection.end();
  }
  return { ...server, database };
}

type Row = Record<string, string | number>;

async function insert(connection: Connection, table: string, rows: Row[]): Promise<void> {
  // Rows of one table may differ in their keys, but the INSERT has a single column list, so this
  // takes the union. In `definition` only row 21 has IsHidden, yet all its rows get that column.
  const columns = [...new Set(rows.flatMap(Object.keys))];
  // A missing value goes in as "", which a numeric column stores as 0 with strict mode off. A 0 in
  // the row stays 0, because ?? replaces only null and undefined.
  const values = rows.map((row) => columns.map((column) => row[column] ?? ""));
  // query() expands the nested array on the client: [[1, "a"], [2, "b"]] becomes (1, 'a'), (2,
  // 'b').
  await connection.query("INSERT INTO ?? (??) VALUES ?", [table, columns, values]);
}

const PATIENT_STATUS = { active: 0, inactive: 2, archived: 3 };
const SEX = { male: 0, female: 1, unknown: 2 };
const VISIT_STATUS = { scheduled: 1, completed: 2, broken: 5 };
/**
 * The months sit from bit 16 upwards: 6 << 16 is 393216. Halving it gives 196608, which is 3 <<
 * 16, so three months.
 */
const HALF_A_YEAR = 6 << 16;

/**
 * The keys are table names and the row keys column names, both used in the SQL as they stand. It
 * is a function so that the dates count from the day of the call, and so that PROCEDURE_CODES, a
 * const further down, is set by the time it is read.
 */
function contents(): Record<string, Row[]> {
  return {
    patient: PATIENTS.map((person) => ({
      PatNum: person.id,
      LName: person.lastName,
      FName: person.firstName,
      Preferred: person.preferredName ?? "",
      Birthdate: person.dateOfBirth ?? "0001-01-01",
      Gender: SEX[person.sex],
      PatStatus: PATIENT_STATUS[person.status],
      WirelessPhone: person.phone ?? "",
      Email: person.email ?? "",
      Guarantor: person.id,
      PriProv: 1,
    })),
    provider: PROVIDERS.map((person, order) => ({
      ProvNum: person.id,
      Abbr: person.abbr,
      LName: person.lastName,
      FName: person.firstName,
      ItemOrder: order,
      IsSecondary: Number(person.hygienist),
      FeeSched: 1,
    })),
    operatory: OPERATORIES.map((room, order) => ({
      OperatoryNum: room.id,
      OpName: room.name,
      Abbrev: room.abbr,
      ItemOrder: order,
      IsHygiene: Number(room.hygienist !== undefined),
      ProvDentist: room.dentist,
      ProvHygienist: room.hygienist ?? 0,
    })),
    appointment: VISITS.map((visit) => {
      const room = OPERATORIES.find(({ id }) => id === visit.operatory);
      // Providers come from the room, not from the visit: a visit in room 3 gets ProvNum 1,
      // ProvHyg 3 and IsHygiene 1, one in room 1 gets 1, 0 and 0. Pattern has one X for five
      // minutes, so 60 minutes give twelve.
      return {
        AptNum: visit.id,
        PatNum: visit.patient,
        AptStatus: VISIT_STATUS[visit.status],
        AptDateTime: `${dayFromToday(visit.day)} ${visit.time}:00`,
        Pattern: "X".repeat(visit.minutes / 5),
        Op: visit.operatory,
        ProvNum: room?.dentist ?? 0,
        ProvHyg: room?.hygienist ?? 0,
        IsHygiene: Number(room?.hygienist !== undefined),
        Note: visit.procedure,
      };
    }),
    commlog: [
      commlog(101, -20, "Called about the crown on 26. Prefers mornings."),
      commlog(105, -3, "Daughter drives her; call the daughter when we run late."),
    ],
    recalltype: [
      { RecallTypeNum: 1, Description: "Cleaning" },
      { RecallTypeNum: 2, Description: "Periodontal care" },
    ],
    recall: [
      { PatNum: 102, RecallTypeNum: 1, DateDue: dayFromToday(-40), RecallInterval: HALF_A_YEAR },
      { PatNum: 105, RecallTypeNum: 2, DateDue: dayFromToday(0), RecallInterval: HALF_A_YEAR / 2 },
      { PatNum: 110, RecallTypeNum: 1, DateDue: dayFromToday(180), RecallInterval: HALF_A_YEAR },
    ],
    procedurecode: PROCEDURE_CODES,
    definition: [
      { DefNum: 1, Category: 10, ItemName: "Recall call" },
      { DefNum: 11, Category: 16, ItemName: "Fractured" },
      { DefNum: 12, Category: 16, ItemName: "Caries" },
      { DefNum: 21, Category: 11, ItemName: "Obsolete", IsHidden: 1 },
    ],
    fee: [
      { CodeNum: 101, FeeSched: 1, Amount: 1180 },
      { CodeNum: 107, FeeSched: 1, Amount: 165 },
      { CodeNum: 108, FeeSched: 1, Amount: 210 },
      { CodeNum: 116, FeeSched: 1, Amount: 95 },
    ],
    procedurelog: [
      treatment(301, 101, 101, "14", "", 1, -20),
      treatment(302, 102, 103, "5", "", 1, -7, 212),
      treatment(303, 102, 106, "19", "MO", 3, -900),
      treatment(304, 105, 101, "30", "", 3, -2000),
      treatment(305, 110, 116, "", "", 2, -1, 211),
      treatment(306, 110, 108, "12", "DO", 1, -1),
    ],
    procnote: [
      { PatNum: 110, ProcNum: 305, EntryDateTime: `${dayFromToday(-1)} 10:02:00`, Note: "Heavy calculus lower front." },
    ],
    toothinitial: [
      { PatNum: 105, ToothNum: "1", InitialType: 0 },
      { PatNum: 105, ToothNum: "16", InitialType: 0 },
      { PatNum: 108, ToothNum: "28", InitialType: 0 },
    ],
    perioexam: [
      { PerioExamNum: 1, PatNum: 105, ExamDate: dayFromToday(-365), ProvNum: 3 },
      { PerioExamNum: 2, PatNum: 105, ExamDate: dayFromToday(-90), ProvNum: 3, Note: "Better than last year." },
    ],
    periomeasure: [
      probing(1, 2, [5, 4, 5, 5, 4, 6]),
      probing(1, 3, [4, 3, 5, 4, 3, 5]),
      probing(2, 2, [4, 3, 6, 2, 1, 5]),
      probing(2, 3, [3, 3, 4, 3, 2, 4]),
    ],
  };
}

function commlog(patient: number, day: number, note: string): Row {
  return { PatNum: patient, CommDateTime: `${dayFromToday(day)} 11:15:00`, Mode_: 3, SentOrReceived: 1, Note: note };
}

/** Status 1 is planned, 2 done in this practice, 3 there before. */
function treatment(
  id: number,
  patient: number,
  code: number,
  tooth: string,
  surfaces: string,
  status: 1 | 2 | 3,
  day: number,
  visit = 0,
): Row {
  // Only the date that fits the status is filled, and "0001-01-01" stands for none. Treatment 303
  // has status 3 and day -900: ProcDate lies 900 days back, while DateComplete and DateTP both
  // stay empty in this sense. AptNum 0 means that no visit belongs to it.
  return {
    ProcNum: id,
    PatNum: patient,
    AptNum: visit,
    CodeNum: code,
    ToothNum: tooth,
    Surf: surfaces,
    ProcStatus: status,
    ProvNum: 1,
    ProcDate: dayFromToday(day),
    DateEntryC: dayFromToday(day),
    DateComplete: status === 2 ? dayFromToday(day) : "0001-01-01",
    DateTP: status === 1 ? dayFromToday(day) : "0001-01-01",
    UnitQty: 1,
  };
}

function probing(exam: number, tooth: number, [mb, b, db, ml, l, dl]: number[]): Row {
  // The six depths are taken by position, so their order matters: [5, 4, 5, 5, 4, 6] gives MBvalue
  // 5, Bvalue 4 and DLvalue 6. The cast hides from the compiler that a shorter list would leave
  // some undefined.
  const sites = { MBvalue: mb, Bvalue: b, DBvalue: db, MLvalue: ml, Lvalue: l, DLvalue: dl } as Row;
  return { PerioExamNum: exam, SequenceType: 4, IntTooth: tooth, ToothValue: -1, ...sites };
}

type Code = [name: string, description: string, area: number, paintType: number];

/** The practice's own code list. As in a real one, what is rarely billed stands first and is abbreviated. */
const PROCEDURE_CODES = [
  ...numbered(1, [
    ["SEAR", "Sealant repair", 2, 13],
    ["AMAP", "Amalgam, prim, 3 surf", 1, 5],
    ["AMAB", "Amalgam, perm bicusps/ants, 3 surf", 1, 5],
    ["AMAC", "Amalgam core, with crown", 2, 5],
    ["CMPP", "Composite, primary, posterior, 3 surf", 1, 6],
    ["INL1", "Inlays, composite, posterior, 1 surf", 1, 6],
    ["INL3", "Inlays, composite, posterior, 3 surf", 1, 6],
    ["CRNA", "Composite crown, ants", 2, 8],
    ["CRNP", "Crown, primary molars", 2, 8],
    ["CRNT", "Temporary crown, perm", 2, 8],
    ["CRNR", "Crown repair", 2, 8],
    ["IMPC", "Crown, ceramic, implant supported", 2, 8],
    ["PULP", "Pulpotomy, perm molars", 2, 3],
    ["RCTP", "Root canal, primary molars", 2, 3],
    ["BRRI", "Bridge retainer, implant supported", 2, 10],
    ["BRPT", "Bridge pontic, provisional", 2, 10],
    ["DENI", "Immediate complete denture, upper", 6, 12],
    ["DENR", "Complete denture repair, lower", 6, 12],
  ]),
  // No insurer takes it any more, so the practice has hidden it.
  { CodeNum: 99, ProcCode: "CMPX", Descript: "Composite, 2 surf, posterior", TreatArea: 1, PaintType: 6, ProcCat: 21 },
  ...numbered(101, [
    ["CRN1", "Crown, ceramic", 2, 8],
    ["RCT1", "Root canal, anterior", 2, 3],
    ["RCT2", "Root canal, premolar", 2, 3],
    ["RCT3", "Root canal, molar", 2, 3],
    ["AMA1", "Amalgam, 1 surface", 1, 5],
    ["AMA2", "Amalgam, 2 surfaces", 1, 5],
    ["CMP1", "Composite, 1 surface, anterior", 1, 6],
    ["CMP2", "Composite, two surfaces, posterior", 1, 6],
    ["CMP3", "Composite, three surfaces, posterior", 1, 6],
    ["BRP", "Bridge pontic, ceramic", 2, 10],
    ["BRR", "Bridge retainer crown, ceramic", 2, 10],
    ["DENU", "Complete denture, upper", 6, 12],
    ["DENL", "Complete denture, lower", 6, 12],
    ["SEAL", "Sealant", 2, 13],
    ["WTCH", "Watch", 2, 15],
    ["SCAL", "Scaling", 3, 0],
    ["IMP1", "Implant body", 2, 14],
    ["~GRP~", "Group note", 3, 0],
    ["AMA4", "Amalgam, 4 or more surfaces", 1, 5],
    ["CMP4", "Composite, four or more surfaces, posterior", 1, 6],
  ]),
];

/** Areas: 1 surface, 2 tooth, 3 mouth, 6 arch. */
function numbered(first: number, codes: Code[]): Row[] {
  // The number follows from the place in the list: in the list from 101, the seventh entry, CMP1,
  // gets 107. Fees and treatments name these numbers, so a new code belongs at the end of its
  // list; one put in between would shift all after it.
  return codes.map(([ProcCode, Descript, TreatArea, PaintType], index) => ({
    CodeNum: first + index,
    ProcCode,
    Descript,
    TreatArea,
    PaintType,
  }));
}

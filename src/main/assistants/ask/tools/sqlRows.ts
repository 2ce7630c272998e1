// What the card of a direct write says of its rows: as the database has them, not as the model does.
import { openDental } from "../../../adapters/registry.ts";
import { messageOf } from "../../../base/log.ts";
import { reachOf } from "../../sqlGuard/reach.ts";
import { DIRECT_OPEN_DENTAL } from "./adapters.ts";
import { patientToWriteFor } from "./writes/approval.ts";

type Row = Record<string, unknown>;

const MOST_ROWS = 10_000;
const NAMES_SHOWN = 3;

/** The rows that an admitted write reaches now, what its card tells of them, and the same write kept to them. */
export async function rowsReachedBy(write: string) {
  const reach = reachOf(write);
  if ("reason" in reach) throw new Error(`SQL rejected: ${reach.reason}`);
  const { table, adds } = reach;
  const fields = await read(`SHOW COLUMNS FROM ${table}`);
  const columns = reach.columns.map((column) => {
    const field = fields.find(({ Field }) => String(Field).toLowerCase() === column);
    if (!field) throw new Error(`${table} has no column ${column}`);
    return field.Field;
  });
  if (!adds && columns.includes("PatNum")) {
    throw new Error("PatNum can't be changed: the card names who has a row, not who would get it");
  }
  const [key, another] = fields.filter(({ Key, Type }) => Key === "PRI" && /int/.test(String(Type)));
  if (!key || another) throw new Error(`${table} has no number to tell its rows by`);
  const patient = fields.some(({ Field }) => Field === "PatNum") ? "PatNum" : undefined;

  const rows = await read(`${reach.read(String(key.Field), patient)} ORDER BY patient, mark LIMIT ${MOST_ROWS + 1}`);
  if (rows.length === 0) throw new Error("No row fits, so there is nothing to write. Read the rows first.");
  if (rows.length > MOST_ROWS) throw new Error(`It reaches more than ${MOST_ROWS} rows: write to fewer at a time.`);
  const marks = rows.map(({ mark }) => mark);
  return {
    rows,
    kept: reach.keptTo(marks, String(key.Field)),
    told: {
      Table: table.replaceAll("`", ""),
      Columns: columns.join(", "),
      [adds ? "New rows" : "Rows changed"]: `${rows.length}`,
      ...(await whose(rows)),
      // Last: they may be long.
      "New values": reach.values,
    },
  };
}

async function whose(rows: Row[]): Promise<Record<string, string>> {
  const ids = [...new Set(rows.map(({ patient }) => String(patient ?? 0)))].filter((id) => id !== "0");
  const shown = ids.slice(0, NAMES_SHOWN).map((id) => patientToWriteFor(DIRECT_OPEN_DENTAL, id));
  const names = (await Promise.all(shown)).map(({ label }) => label).join(", ");
  const others = ids.length - shown.length;
  return { [ids.length > 1 ? "Patients" : "Patient"]: others > 0 ? `${names} and ${others} more` : names };
}

function read(sql: string): Promise<Row[]> {
  return openDental.runReadOnlyQuery(sql).catch((error) => {
    throw new Error(`The rows that it reaches could not be read: ${messageOf(error)}`);
  });
}

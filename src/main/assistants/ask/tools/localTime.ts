import { toWallClock } from "../../../adapters/openDental/values.ts";

/** "YYYY-MM-DDTHH:mm:ss" by the clinic's clock. */
export function localTimestamp(time: Date): string {
  return toWallClock(time).replace(" ", "T");
}

/** The records with these instants as local times. A model that reads "14:30Z" tells a visit at 10:30 as 2:30 pm. */
export function inLocalTime<Row extends object>(rows: Row[], ...fields: (keyof Row)[]): Row[] {
  return rows.map((row) => {
    const instants = fields.filter((field) => /T.*Z$/.test(String(row[field])));
    const local = instants.map((field) => [field, localTimestamp(new Date(String(row[field])))]);
    return { ...row, ...Object.fromEntries(local) };
  });
}

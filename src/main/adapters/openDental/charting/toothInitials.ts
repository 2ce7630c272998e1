import type { Database, Statements } from "../connection/database.ts";
import type { MissingToothItem } from "./plan/planItems.ts";

/** Marks a tooth as missing, unless it is marked. */
export async function writeToothInitialItem(
  database: Database,
  patNum: string,
  item: MissingToothItem,
): Promise<string | undefined> {
  return database.write(async (statements) => {
    if (await hasToothInitial(statements, patNum, item)) return "already present";
    await statements.insert("INSERT INTO toothinitial (PatNum, ToothNum, InitialType) VALUES (?, ?, ?)", [
      patNum,
      String(item.toothUni),
      item.initialType,
    ]);
    if (!(await hasToothInitial(statements, patNum, item))) throw new Error("did not read back");
  });
}

export async function hasToothInitial(
  statements: Statements,
  patNum: string,
  { toothUni, initialType }: MissingToothItem,
): Promise<boolean> {
  const rows = await statements.rows(
    "SELECT ToothInitialNum FROM toothinitial WHERE PatNum = ? AND ToothNum = ? AND InitialType = ? LIMIT 1",
    [patNum, String(toothUni), initialType],
  );
  return rows.length > 0;
}

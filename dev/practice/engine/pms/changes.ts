// What the engine has changed in the practice software. A dry run leaves nothing here.
import { appendFileSync, existsSync, readFileSync } from "node:fs";
import { join } from "node:path";

type PmsChange = { kind: string } & Record<string, unknown>;

const CHANGES_FILE = "practice-changes.jsonl";

export function keepChange(change: PmsChange): void {
  appendFileSync(join(process.env.CORVANE_CUA_HOME ?? "", CHANGES_FILE), `${JSON.stringify(change)}\n`);
}

/** Every change that the engine of this home has made, oldest first. */
export function changesInPms(home = process.env.CORVANE_CUA_HOME ?? ""): PmsChange[] {
  const file = join(home, CHANGES_FILE);
  if (!existsSync(file)) return [];
  const lines = readFileSync(file, "utf8").split("\n").filter(Boolean);
  return lines.map((line) => JSON.parse(line));
}

import { readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";

/** How the practice's engine is to behave. Tests and developers ask; without a wish it does its work well. */
export interface EngineWishes {
  trouble?: Trouble;
  /** How many lines a flood has. */
  lines?: number;
  /** How long one small movement takes. */
  paceMs?: number;
  /** What the schedule shows. */
  day?:
    | "full"
    | "empty"
    | "wrong day"
    | "capture_too_wide"
    | "text_illegible"
    | "grid_not_found"
    | "schedule_too_narrow";
  /** The work fails, for this reason and at this place. */
  fails?: { reason: string; at?: string };
  /** How many patients the walk reads before it fails. */
  patientsFirst?: number;
  /** Asks the person before it goes on. */
  asks?: { question: string; options: string[] };
}

export type Trouble =
  | "hangs"
  | "crashes at once"
  | "crashes half-way"
  | "floods its errors"
  | "floods its output"
  | "closes its pipes"
  | "ignores its end"
  | "leaves a child behind"
  | "splits its output at odd bytes"
  | "writes broken lines"
  | "ends without a result";

/** Wishes come in the environment of one run, or lie in the engine home for all runs. */
export const WISHES_VARIABLE = "PRACTICE_ENGINE";
const WISHES_FILE = "practice-engine.json";

export function readWishes(): EngineWishes {
  return { ...parse(fileText()), ...parse(process.env[WISHES_VARIABLE]) };
}

export function wish(home: string, wishes: EngineWishes): void {
  writeFileSync(join(home, WISHES_FILE), JSON.stringify(wishes));
}

function fileText(): string | undefined {
  try {
    return readFileSync(join(process.env.CORVANE_CUA_HOME ?? "", WISHES_FILE), "utf8");
  } catch {
    return undefined;
  }
}

function parse(text: string | undefined): EngineWishes {
  return text ? (JSON.parse(text) as EngineWishes) : {};
}

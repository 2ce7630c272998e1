import { readFileSync, renameSync, rmSync, writeFileSync } from "node:fs";
import { join } from "node:path";

/** How the practice's engine is to behave. Tests and developers ask; without a wish it does its work well. */
export interface EngineWishes {
  trouble?: Trouble;
  /** The lasting wishes hold only for calls with these words in them, such as "clinic-config clear". */
  onlyIn?: string;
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
  /** What is wrong with the pane of a record that is read. */
  pane?: "another patient's" | "another title" | "found by search" | "without a name" | "without its chart";
  /** A task's rows end with three that are none; a record also has a chart row and a perio row that were misread. */
  brokenRows?: boolean;
  /** Looking this name up finds a second patient. */
  namesakeOf?: string;
  /** The work fails, for this reason and at this place. */
  fails?: { reason: string; at?: string };
  /** UI Automation shows next to nothing: the walk fails unless the perception mode is "vlm-only". */
  seesNoControls?: boolean;
  /** A line of standard error after the work, as a failure's cause is told. */
  says?: string;
  /** Fields laid over the command's result, such as a failure record. */
  addsToResult?: Record<string, unknown>;
  /** What its process ends with, whatever its result says. */
  exitCode?: number;
  /** Leaves a recording of this size among its evidence. */
  recordingBytes?: number;
  /** How many patients the walk reads before it fails, or in spite of a schedule that it can't read. */
  patientsFirst?: number;
  /** Holds still before the first step or thought with these words in it, says "[practice] holding", and waits for `letGo`. */
  holdsAt?: string;
  /** Has the clinic's rules in effect, and applies none of them. */
  ignoresRules?: boolean;
  /** An engine of the time before it announced its screenshots, or said how it takes them. */
  old?: boolean;
  /** A folder for a copy of every picture that it takes. */
  keepsLooksIn?: string;
  /** The capture helper heeds these wishes, and no others. */
  camera?: {
    shows?: "nothing" | "another screen";
    trouble?: "is silent" | "is slow" | "splits its frames" | "dies in a frame" | "ignores quit";
  };
  /** Fields laid over the line with which a demo's recorder names its session. */
  demoDescriptor?: Record<string, unknown>;
  /** Asks the person before it goes on. */
  asks?: { question: string; options: string[]; topic?: string };
  /** Asks this before that, and doesn't wait for an answer. */
  asksFirst?: EngineWishes["asks"];
  /** A popular task says that its result may be incomplete. */
  partial?: boolean;
}

export type Trouble =
  | "hangs"
  | "crashes at once"
  | "crashes half-way"
  | "floods its errors"
  | "floods its output"
  | "floods its thoughts"
  | "closes its pipes"
  | "closes its input"
  | "ignores its end"
  | "leaves a child behind"
  | "splits its output at odd bytes"
  | "writes broken lines"
  | "ends without a result"
  | "hangs after its result";

/** Wishes come in the environment of one run, or lie in the engine home for all runs. */
export const WISHES_VARIABLE = "PRACTICE_ENGINE";
const WISHES_FILE = "practice-engine.json";
const NEXT_RUN_FILE = "practice-engine-next.json";

export function readWishes(): EngineWishes {
  const wishes = { ...readFile(join(ownHome(), WISHES_FILE)), ...parse(process.env[WISHES_VARIABLE]) };
  return process.argv.join(" ").includes(wishes.onlyIn ?? "") ? wishes : { paceMs: wishes.paceMs };
}

/** For every run from now on. A run that holds still goes on unless the new wishes name the same place. */
export function wish(home: string, wishes: EngineWishes): void {
  writeFile(join(home, WISHES_FILE), wishes);
}

/** The same, beside the wishes that stand. */
export function addWishes(home: string, wishes: EngineWishes): void {
  wish(home, { ...readFile(join(home, WISHES_FILE)), ...wishes });
}

/** Lets a run go on that holds still because `wish` asked it to. The other wishes stay. */
export function letGo(home: string): void {
  addWishes(home, { holdsAt: undefined });
}

/** For the next run on screen alone. */
export function wishForNextRun(home: string, wishes: EngineWishes): void {
  writeFile(join(home, NEXT_RUN_FILE), wishes);
}

export function takeWishesForNextRun(): EngineWishes {
  const file = join(ownHome(), NEXT_RUN_FILE);
  const wishes = readFile(file);
  rmSync(file, { force: true });
  return wishes;
}

function ownHome(): string {
  return process.env.CORVANE_CUA_HOME ?? "";
}

/** Whole, since a run that holds still reads it all the time. */
function writeFile(path: string, wishes: EngineWishes): void {
  writeFileSync(`${path}.new`, JSON.stringify(wishes));
  renameSync(`${path}.new`, path);
}

function readFile(path: string): EngineWishes {
  try {
    return parse(readFileSync(path, "utf8"));
  } catch {
    return {};
  }
}

function parse(text: string | undefined): EngineWishes {
  return text ? (JSON.parse(text) as EngineWishes) : {};
}

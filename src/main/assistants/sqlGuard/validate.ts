// What a model's SQL must pass before the database sees it. A refusal's reason goes back to the model.
import { namesItsRows, ownCondition, tiesItsTables } from "./keyedRows.ts";
import { type Prepared, prepare } from "./prepare.ts";
import { holds, is, nameOf, nest, type Token } from "./tokens.ts";

/** `sql` is what must be run, in place of what was given. */
export type Verdict = { ok: true; sql: string } | { ok: false; reason: string };

export const ADDED_LIMIT = 200;

const KNOWN_MUTATING_VERBS = "INSERT UPDATE DELETE REPLACE DROP ALTER CREATE TRUNCATE GRANT SET CALL LOCK".split(" ");
const SYSTEM_SCHEMAS = ["INFORMATION_SCHEMA", "PERFORMANCE_SCHEMA", "MYSQL", "SYS"];
const FORBIDDEN_PATTERNS = {
  "INTO OUTFILE": ["INTO", "OUTFILE"],
  "INTO DUMPFILE": ["INTO", "DUMPFILE"],
  "LOAD_FILE()": ["LOAD_FILE", "("],
  "SLEEP()": ["SLEEP", "("],
  "BENCHMARK()": ["BENCHMARK", "("],
  // It could take the workstations' turn to write, and keep it.
  "GET_LOCK()": ["GET_LOCK", "("],
};

/** Admits one SELECT, and limits its rows. */
export function validateReadOnlySql(sql: unknown): Verdict {
  const read = prepare(sql);
  if ("reason" in read) return { ok: false, ...read };
  const reason = notASelect(read) ?? systemSchema(read) ?? forbiddenPattern(read) ?? moreThanReading(read);
  if (reason) return { ok: false, reason };
  return { ok: true, sql: withLimit(read) };
}

/** Admits one INSERT, or one UPDATE of rows that it names by their key. */
export function validateSingleWriteSql(sql: unknown): Verdict {
  const write = prepare(sql);
  if ("reason" in write) return { ok: false, ...write };
  const reason =
    notAWrite(write) ?? unaimed(write) ?? forbiddenPattern(write) ?? systemSchema(write) ?? pastTheChecks(write);
  return reason ? { ok: false, reason } : { ok: true, sql: write.statement };
}

function notASelect({ verb }: Prepared): string | null {
  if (!verb) return "could not determine the statement verb — start with SELECT";
  if (KNOWN_MUTATING_VERBS.includes(verb)) {
    return `${verb} is a write — query_pms_database is read-only (use execute_pms_write for approved writes)`;
  }
  return verb === "SELECT" ? null : `only SELECT is allowed (got ${verb})`;
}

function systemSchema({ opened }: Prepared): string | null {
  const named = SYSTEM_SCHEMAS.some((schema) => holds(opened, schema, "."));
  return named ? "queries must stay inside the practice database (system schemas are off-limits)" : null;
}

function forbiddenPattern({ opened }: Prepared): string | null {
  const [label] = Object.entries(FORBIDDEN_PATTERNS).find(([, phrase]) => holds(opened, ...phrase)) ?? [];
  return label ? `${label} is not allowed` : null;
}

function moreThanReading({ tokens, opened }: Prepared): string | null {
  if (holds(opened, "FOR", "UPDATE") || holds(opened, "LOCK", "IN", "SHARE", "MODE")) {
    return "locking reads (FOR UPDATE / LOCK IN SHARE MODE) are not allowed";
  }
  return holds(tokens, "INTO") ? "INTO is not allowed" : null;
}

/** A limit of its own may ask for one row more than is kept, which tells that there were more. */
function withLimit({ statement, tokens }: Prepared): string {
  const items = nest(tokens);
  const first = items.findIndex((item, at) => is(items[at - 1], "LIMIT") && item.kind === "number");
  if (first < 0) return `${statement} LIMIT ${ADDED_LIMIT}`;
  const count = items[is(items[first + 1], ",") ? first + 2 : first];
  if (count?.kind !== "number" || Number(count.text) <= ADDED_LIMIT) return statement;
  return `${statement.slice(0, count.at)}${ADDED_LIMIT + 1}${statement.slice(count.at + count.text.length)}`;
}

function notAWrite({ verb }: Prepared): string | null {
  if (!verb) return "could not determine the statement verb — start with INSERT or UPDATE";
  return verb === "INSERT" || verb === "UPDATE" ? null : `only INSERT and UPDATE are allowed (got ${verb})`;
}

function unaimed({ verb, tokens }: Prepared): string | null {
  const statement = nest(tokens);
  const condition = verb === "UPDATE" ? ownCondition(statement) : undefined;
  if (condition === null) return "UPDATE without a WHERE clause would touch every row — add one";
  if (hasTautology(tokens))
    return "tautological predicate (1=1 / col = col / TRUE) — target rows with a real condition";
  if (!condition) return null;
  if (!namesItsRows(condition)) {
    return "UPDATE must target rows by a key column compared to a number (e.g. PatNum = 169, AptNum IN (12, 14))";
  }
  if (tiesItsTables(statement, condition)) return null;
  return "UPDATE must name one table, or two joined by their key (e.g. a.PatNum = p.PatNum) — read the keys first";
}

function hasTautology(tokens: Token[]): boolean {
  const side = (token?: Token) => (token?.kind === "number" ? token.text : nameOf(token));
  const equalsItself = (token: Token, at: number) =>
    is(tokens[at + 1], "=") && side(token) !== undefined && side(token) === side(tokens[at + 2]);
  return holds(tokens, "WHERE", "TRUE") || holds(tokens, "OR", "TRUE") || tokens.some(equalsItself);
}

/** The one changes rows that no WHERE names; the other has the database cut a text in place of refusing it. */
function pastTheChecks({ verb, tokens }: Prepared): string | null {
  if (holds(tokens, "ON", "DUPLICATE", "KEY", "UPDATE")) {
    return "ON DUPLICATE KEY UPDATE is not allowed — send a plain INSERT or UPDATE";
  }
  const ignores = verb === "UPDATE" && holds(tokens.slice(1, 3), "IGNORE");
  return ignores ? "UPDATE IGNORE is not allowed — send a plain UPDATE" : null;
}

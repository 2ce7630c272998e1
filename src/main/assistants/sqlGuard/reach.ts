// Which rows an admitted write reaches. The statement says only how to find them, and a person approves the rows.
import { KEY_COLUMN, ownCondition } from "./keyedRows.ts";
import { type Item, indexOf, is, nameOf, nest, type Token, tokenize } from "./tokens.ts";

export interface Reach {
  adds: boolean;
  table: string;
  /** Those that it sets, in small letters. */
  columns: string[];
  /** What these get, as the statement has it. */
  values: string;
  /** Reads each row's `mark`, which tells it from others, and its `patient`, by the names of the table's own columns. */
  read(key: string, patient?: string): string;
  /** An UPDATE of the rows with these marks alone, whatever else has come to fit it; an INSERT as it is. */
  keptTo(marks: unknown[], key: string): string;
}

/** The text from one of the statement's items up to another. */
type Text = (from: number, to?: number) => string;

const JOINS = [",", "ON", "JOIN", "STRAIGHT_JOIN", "INNER", "CROSS", "LEFT", "RIGHT", "OUTER", "NATURAL"];
/** The statement's own words, and the functions whose outcome can be read off a card. */
const BEFORE_BRACKETS =
  `values value select distinct from join using where on by in exists and or xor not between like interval
  case when then else union all concat concat_ws trim upper lower replace coalesce ifnull nullif if round max min count sum
  now curdate current_date current_timestamp date date_add date_sub`.split(/\s+/);

export function reachOf(sql: string): Reach | { reason: string } {
  const tokens = tokenize(sql).filter(({ kind }) => kind !== "space");
  const statement = nest(tokens);
  const text: Text = (from, to = statement.length) => sql.slice(statement[from]?.at, statement[to]?.at).trim();
  if (tokens.some(isUntold)) {
    return {
      reason:
        "only plain functions like CONCAT() and NOW() are allowed, and no DEFAULT, variable or value like 0x31 or b'1' — the user approves what is written, and could not tell",
    };
  }
  return is(statement[0], "UPDATE") ? reachOfUpdate(statement, text) : reachOfInsert(statement, text);
}

/** Read for the card, it is not what is written later, as FOUND_ROWS() is not; or nobody can read it there. */
function isUntold(token: Token, at: number, tokens: Token[]): boolean {
  const next = tokens[at + 1];
  if (token.text.startsWith("@") || is(token, "DEFAULT") || /^0[xb]/i.test(token.text)) return true;
  if (next?.kind === "string") return is(token, "X", "B");
  const name = is(next, "(") && !is(tokens[at - 1], "INTO") ? nameOf(token) : undefined;
  return name !== undefined && !BEFORE_BRACKETS.includes(name);
}

function reachOfUpdate(statement: Item[], text: Text): Reach | { reason: string } {
  const [set, where] = [indexOf(statement, "SET"), indexOf(statement, "WHERE")];
  const columns = split(statement.slice(set + 1, where), ",").map((items) => split(items, "=", ":=")[0] ?? []);
  const tables = split(statement.slice(1, set), ...JOINS);
  const isSet = (table: Item[]) =>
    columns.every(([owner, , column]) => column && nameOf(owner) === nameOf(table.at(-1)));
  const [table, ...alias] = (tables.length === 1 ? tables[0] : tables.find(isSet)) ?? [];
  if (!table || alias.length > 2 || (alias.length === 2 && !is(alias[0], "AS"))) {
    return {
      reason: "UPDATE must set one table's columns, as in SET a.Op = 2, a.Note = '', and not name its database",
    };
  }
  const values = text(set + 1, where);
  if (tokenize(values).some((token) => is(token, "SELECT"))) {
    return { reason: "UPDATE must write its new values out — read them first" };
  }
  const name = (alias.at(-1) ?? table).text;
  const condition = text(where + 1, where + 1 + (ownCondition(statement)?.length ?? 0));
  return {
    adds: false,
    table: table.text,
    columns: columns.map((column) => nameOf(column.at(-1)) ?? ""),
    values,
    read(key, patient) {
      const row = `${name}.${key} AS mark, ${patient ? `${name}.${patient}` : "NULL"} AS patient`;
      const found = `SELECT ${row} FROM ${text(1, set)} ${text(where)}`;
      return `SELECT DISTINCT * FROM (${found}) AS found WHERE mark IS NOT NULL`;
    },
    keptTo: (marks, key) => `${text(0, where + 1)} ${name}.${key} IN (${marks}) AND (${condition})`,
  };
}

function reachOfInsert(statement: Item[], text: Text): Reach | { reason: string } {
  const into = indexOf(statement, "INTO");
  const [table, list, source] = statement.slice(into + 1);
  if (into < 0 || !table || list?.kind !== "group" || !source) {
    return { reason: "INSERT must read INSERT INTO table (columns) VALUES (…), or SELECT … in place of VALUES" };
  }
  const columns = split(list.items, ",").map((column) => nameOf(column.at(-1)) ?? "");
  const returning = indexOf(statement, "RETURNING");
  const end = returning < 0 ? statement.length : returning;
  // The first SELECT names the columns of all.
  const selects = [`SELECT ${columns.map((column) => `NULL AS \`${column}\``)} FROM DUAL WHERE FALSE`];
  if (is(source, "VALUES", "VALUE")) {
    for (let row = into + 4; row < end; row += 2) selects.push(`SELECT ${text(row, row + 1).slice(1, -1)}`);
  } else selects.push(`(${text(into + 3, end)})`);

  return {
    adds: true,
    table: table.text,
    columns,
    values: text(into + (is(source, "VALUES", "VALUE") ? 4 : 3), end),
    read(_, patient = "") {
      const keys = ["''", ...columns.filter((column) => KEY_COLUMN.test(column))];
      const whose = columns.includes(patient.toLowerCase()) ? patient : "NULL";
      return `SELECT CONCAT_WS(',', ${keys}) AS mark, ${whose} AS patient FROM (${selects.join(" UNION ALL ")}) AS found`;
    },
    keptTo: () => text(0),
  };
}

function split(items: Item[], ...separators: string[]): Item[][] {
  const pieces: Item[][] = [[]];
  for (const item of items) {
    if (is(item, ...separators)) pieces.push([]);
    else pieces.at(-1)?.push(item);
  }
  return pieces.filter((piece) => piece.length > 0);
}

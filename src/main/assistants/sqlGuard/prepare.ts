// From a text to the one statement in it, without its comments.
import { holds, is, type Token, tokenize, withNamesOpened } from "./tokens.ts";

export interface Prepared {
  statement: string;
  /** In capitals; absent when the statement begins with no word. */
  verb?: string;
  /** Without the white space. */
  tokens: Token[];
  /** The same with quoted names laid open. */
  opened: Token[];
}

const MULTIPLE_STATEMENTS = "multiple SQL statements — send exactly one";

export function prepare(sql: unknown): Prepared | { reason: string } {
  if (typeof sql !== "string" || !sql.trim()) return { reason: "empty SQL" };
  const all = tokenize(sql.trim());
  const unclosed = all.find(({ kind }) => kind === "unclosed");
  if (unclosed) return { reason: unclosed.text === "/*" ? "unterminated /* comment" : "unterminated string literal" };

  const [piece, another] = splitStatements(stripComments(all));
  if (!piece) return { reason: "empty SQL (comments only)" };
  if (another) return { reason: MULTIPLE_STATEMENTS };
  if (hasHalfExponent(piece)) return { reason: "malformed number — its exponent has no digits" };
  const statement = piece.map(({ text }) => text).join("");
  const tokens = tokenize(statement).filter(({ kind }) => kind !== "space");
  const opened = withNamesOpened(tokens);
  if (holds(opened, ";")) return { reason: MULTIPLE_STATEMENTS };
  return { statement, verb: /^[a-z]\w*/i.exec(statement)?.[0].toUpperCase(), tokens, opened };
}

const BLANK: Token = { kind: "space", text: " ", at: 0 };

/** The blank that takes a comment's place would make a new comment of minus signs before it: all of them are parted. */
function stripComments(tokens: Token[]): Token[] {
  const stripped: Token[] = [];
  for (const token of tokens) {
    if (token.kind !== "comment") stripped.push(token);
    else {
      const dashes = stripped.splice(stripped.findLastIndex((before) => !is(before, "-")) + 1);
      for (const dash of dashes) stripped.push(dash, BLANK);
      if (dashes.length === 0) stripped.push(BLANK);
    }
  }
  return stripped;
}

function splitStatements(tokens: Token[]): Token[][] {
  const pieces: Token[][] = [[]];
  for (const token of tokens) {
    if (is(token, ";")) pieces.push([]);
    else pieces.at(-1)?.push(token);
  }
  return pieces.map(trimmed).filter((piece) => piece.length > 0);
}

/** Two dashes at the end are a comment to the server, and would swallow what is added after them. */
function trimmed(piece: Token[]): Token[] {
  while (piece.at(-1)?.kind === "space" || endsInDashes(piece)) piece.length -= endsInDashes(piece) ? 2 : 1;
  return piece.slice(piece.findIndex(({ kind }) => kind !== "space"));
}

/** Older servers drop a "1.e" without a word, and read `mysql 1.e.user` as `mysql.user`. */
function hasHalfExponent(piece: Token[]): boolean {
  return piece.some(({ kind, text }, at) => kind === "number" && /\.\d*e$/i.test(text + piece[at + 1]?.text[0]));
}

function endsInDashes(tokens: Token[]): boolean {
  return is(tokens.at(-1), "-") && is(tokens.at(-2), "-");
}

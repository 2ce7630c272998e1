// SQL text cut where the server cuts it. Every check of the guard reads these tokens, and none the text.

export interface Token {
  /** A "name" stands in backticks, a "string" in either of the other quotes. */
  kind: keyof typeof FORMS;
  text: string;
  /** Where in the text it begins. */
  at: number;
}

/** What stands between a pair of brackets. */
interface Group {
  kind: "group";
  /** The opening bracket. */
  text: string;
  at: number;
  items: Item[];
}

export type Item = Token | Group;

const LETTER = String.raw`[\w$\u0080-\uffff]`;

/** The first that fits holds. */
const FORMS = {
  comment: String.raw`/\*[^]*?\*/|(?:#|--(?=[\x00-\x20\x7f]|$))[^\n]*`,
  space: String.raw`[ \t-\r]+`,
  string: String.raw`'(?:[^'\\]|\\[^]|'')*'|"(?:[^"\\]|\\[^]|"")*"`,
  name: "`(?:[^`]|``)*`",
  unclosed: "/\\*|['\"`]",
  // A whole number that runs into letters is a word. One with a point or an exponent ends, and a keyword may follow.
  number: String.raw`(?:\d+\.\d*|\.\d+)(?:e[+-]?\d+)?|\d+e[+-]?\d+|\d+(?!${LETTER})`,
  variable: String.raw`@(?:${LETTER}|\.)+`,
  word: `${LETTER}+`,
  symbol: String.raw`\\N|\|\||&&|:=|[^]`,
};

const KINDS = Object.keys(FORMS) as Token["kind"][];
const TOKEN = RegExp(KINDS.map((kind) => `(${FORMS[kind]})`).join("|"), "gi");

/** Joined again, the tokens are the text. */
export function tokenize(sql: string): Token[] {
  return Array.from(sql.matchAll(TOKEN), (match) => ({
    kind: KINDS[match.slice(1).findIndex(Boolean)] ?? "symbol",
    text: match[0],
    at: match.index,
  }));
}

/**
 * The same tokens with what stands in backticks and in double quotes laid open, since a server may take either for a
 * name. Inside them no quote and no comment hides anything.
 */
export function withNamesOpened(tokens: Token[]): Token[] {
  return tokens.flatMap((token) => {
    if (token.kind !== "name" && !token.text.startsWith('"')) return [token];
    const pieces = token.text.slice(1, -1).match(/[\w$]+|\S/g) ?? [];
    return pieces.map((text): Token => ({ ...token, kind: /[\w$]/.test(text) ? "word" : "symbol", text }));
  });
}

/** The statement's own level, each pair of brackets as one item. A word behind a dot is a name, whatever it spells. */
export function nest(tokens: Token[]): Item[] {
  const top: Item[] = [];
  const open = [top];
  for (const [index, token] of tokens.entries()) {
    const items = open.at(-1) ?? top;
    if (token.text === "(" || token.text === "{") {
      const group: Group = { ...token, kind: "group", items: [] };
      items.push(group);
      open.push(group.items);
    } else if ((token.text === ")" || token.text === "}") && open.length > 1) open.pop();
    else if (token.kind === "word" && tokens[index - 1]?.text === ".") {
      items.push({ ...token, kind: "name", text: `\`${token.text}\`` });
    } else items.push(token);
  }
  return top;
}

/** Whether the item is one of these keywords or symbols, given in capitals. To the server "lımıt" is a name. */
export function is(item: Item | undefined, ...spellings: string[]): boolean {
  if (item?.kind !== "word" && item?.kind !== "symbol") return false;
  return spellings.includes(item.text.toUpperCase()) && !/[\u0080-\uffff]/.test(item.text);
}

/** Where these keywords or symbols first stand in a row, or -1. */
export function indexOf(items: Item[], ...phrase: string[]): number {
  return items.findIndex((_, start) => phrase.every((part, offset) => is(items[start + offset], part)));
}

export function holds(items: Item[], ...phrase: string[]): boolean {
  return indexOf(items, ...phrase) >= 0;
}

/** What a word or a name in backticks names, in small letters. */
export function nameOf(item: Item | undefined): string | undefined {
  if (item?.kind === "word") return item.text.toLowerCase();
  return item?.kind === "name" ? item.text.slice(1, -1).toLowerCase() : undefined;
}

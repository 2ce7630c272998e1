import { globSync, readFileSync } from "node:fs";
import { expect, it } from "vitest";

const textOf = (files: string) =>
  globSync(files, { exclude: ["**/*.test.ts"] })
    .map((file) => readFileSync(file, "utf8"))
    .join("\n");

// Where the login lacks a right, much is left out without a word: a fee, or the merger of two charts.
it("the login that docs/open-dental-login.sql makes has the rights that our SQL needs, and no others", () => {
  const sql = textOf("src/main/adapters/openDental/**/*.ts");
  const toldToAssistant = textOf("src/main/assistants/ask/tools/definitions.ts");
  const needed = [
    ...tables(sql, /\b(?:FROM|JOIN) ([a-z]+)\b/g, "SELECT"),
    ...tables(toldToAssistant, /\b([a-z]+) \(\w+Num,/g, "SELECT"),
    ...tables(sql, /(?:\bINSERT INTO |\binsertRow\(\s*\w+,\s*")([a-z]+)\b/g, "INSERT"),
    ...tables(sql, /\bUPDATE ([a-z]+)(?: [a-z]+)? (?:SET|JOIN)\b/g, "UPDATE"),
    ...tables(sql, /\bDELETE FROM ([a-z]+)\b/g, "DELETE"),
  ];
  const grants = textOf("docs/open-dental-login.sql").matchAll(/^GRANT (.+) ON opendental\.(\w+)/gm);
  const granted = [...grants].flatMap(([, verbs = "", table]) => verbs.split(", ").map((verb) => `${table} ${verb}`));
  expect(granted.sort()).toEqual([...new Set(needed)].sort());
});

function tables(text: string, named: RegExp, verb: string): string[] {
  return [...text.matchAll(named)].map(([, table]) => `${table} ${verb}`);
}

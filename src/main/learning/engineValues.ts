// What the engine prints is read leniently: a line or a field that makes no sense counts as one that isn't there.
import type { ChildProcess } from "node:child_process";
import { numberIn, parseJsonObject } from "../../shared/json.ts";
import { LineReader } from "../engine/output/LineReader.ts";

export type Fields = Record<string, unknown>;

/** How either recorder ends when the engine's own record shows no consent. */
export const EXIT_NO_CONSENT = 2;

/** Hands over each line of a recorder's output that holds a JSON object. Answers how to read a last, unended one. */
export function readJsonLines(child: ChildProcess, take: (line: Fields) => void): () => void {
  const read = (text: string) => {
    const line = parseJsonObject(text.trim());
    if (line) take(line);
  };
  const lines = new LineReader(read);
  child.stdout?.setEncoding("utf8").on("data", (text: string) => lines.push(text));
  return () => read(lines.end());
}

/** These fields as numbers, each 0 unless it holds one. */
export function numbersOf<Name extends string>(fields: unknown, ...names: Name[]): Record<Name, number> {
  return Object.fromEntries(names.map((name) => [name, numberIn(Object(fields)[name]) ?? 0])) as Record<Name, number>;
}

/** Those of these fields that hold a text. */
export function textsOf<Name extends string>(fields: Fields, ...names: Name[]): Partial<Record<Name, string>> {
  const given = names.filter((name) => typeof fields[name] === "string");
  return Object.fromEntries(given.map((name) => [name, fields[name]])) as Partial<Record<Name, string>>;
}

/** Trimmed and cut; empty for what is no text. */
export function clampText(value: unknown, max: number): string {
  return typeof value === "string" ? value.trim().slice(0, max) : "";
}

/** The first texts of a list that aren't blank, each trimmed and cut. */
export function clampTexts(list: unknown, maxItems: number, maxChars: number): string[] {
  const texts = Array.isArray(list) ? list.map((item) => clampText(item, maxChars)) : [];
  return texts.filter(Boolean).slice(0, maxItems);
}

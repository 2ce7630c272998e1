import { readFile } from "node:fs/promises";

/** One loose JSON row as the engine wrote it: every field may be missing or of any type. */
export type EngineRow = Record<string, unknown>;

/** The rows of a file with one JSON object a line; other lines are skipped. Rejects when the file can't be read. */
export async function readEngineRows(path: string): Promise<EngineRow[]> {
  return parseEngineRows(await readFile(path, "utf8"));
}

export function parseEngineRows(text: string): EngineRow[] {
  const lines = text.split("\n");
  return lines.map((line) => parseJson(line.trim())).filter(isEngineRow);
}

export function parseJson(text: string): unknown {
  try {
    return JSON.parse(text);
  } catch {
    return undefined;
  }
}

export function isEngineRow(value: unknown): value is EngineRow {
  return typeof value === "object" && value !== null && !Array.isArray(value);
}

/** A field's text without the blanks around it; a number as text, and nothing for anything else. */
export function fieldText(value: unknown): string {
  return typeof value === "string" || typeof value === "number" ? String(value).trim() : "";
}

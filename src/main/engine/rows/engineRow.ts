/** One loose JSON row as the engine wrote it: every field may be missing or of any type. */
export type EngineRow = Record<string, unknown>;

export function isEngineRow(value: unknown): value is EngineRow {
  return typeof value === "object" && value !== null && !Array.isArray(value);
}

/** A field's text without the blanks around it; a number as text, and nothing for anything else. */
export function fieldText(value: unknown): string {
  return typeof value === "string" || typeof value === "number" ? String(value).trim() : "";
}

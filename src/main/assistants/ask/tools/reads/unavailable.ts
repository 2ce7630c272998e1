import { type AskToolResult, answered } from "../tool.ts";

export const SUGGEST_DATABASE = "suggest configuring the direct PMS database connection in the Tarnel settings";

/** A tool that had no way to look says so: an empty answer would be told as "there is none". */
export function unavailable(fields: object, note: string): AskToolResult {
  return answered({ coverage: "unavailable", ...fields, note });
}

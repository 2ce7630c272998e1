// What every tool is given, how it reads the model's input, and what it answers.
import type { RunStart, RunSummary } from "../../../../shared/channels/clinic/askAnything.ts";
import { textOr } from "../../../../shared/json.ts";
import type { ToolInput } from "../../chat/tools.ts";

export interface AskToolContext {
  adapterId: string;
  /** What the person has said since the last change. */
  asked: string[];
  /** Aborted once the chat that asked is gone. */
  voided: AbortSignal;
  /** Something has been changed, or may have been. */
  onWrite(): void;
  onRunStart(run: RunStart): void;
  onRunEnd(runId: string): void;
}

/** `content` is JSON, for the model. */
export type AskToolResult =
  { ok: true; content: string; runId?: string; run?: RunSummary } | { ok: false; error: string };

/** What it throws is its error for the model. */
export type Tool = (input: ToolInput, ctx: AskToolContext) => Promise<AskToolResult>;

export function answered(content: object, run?: RunSummary): AskToolResult {
  return { ok: true, content: JSON.stringify(content), ...(run && { runId: run.runId, run }) };
}

export function requiredText(input: ToolInput, field: string, missing = `${field} is required`): string {
  const text = textOr(input[field], "").trim();
  if (!text) throw new Error(missing);
  return text;
}

/** A filter that was silently left out would pass everybody's rows off as one person's. */
export function optionalText(input: ToolInput, field: string): string | undefined {
  const text = input[field] ?? "";
  if (typeof text !== "string") throw new Error(`${field} must be text`);
  return text.trim() || undefined;
}

export function requiredDate(input: ToolInput, field: string): string {
  const date = textOr(input[field], "").trim();
  if (!/^\d{4}-\d{2}-\d{2}$/.test(date)) throw new Error(`${field} must be YYYY-MM-DD`);
  return date;
}

export function optionalDate(input: ToolInput, field: string): string | undefined {
  return String(input[field] ?? "").trim() ? requiredDate(input, field) : undefined;
}

// What the tools of both assistants have in common: how they are offered to the model, and how its input is read.

import { clamp } from "../../../shared/clamp.ts";
import { clip, withoutUnseen } from "../../../shared/text.ts";
import type { ToolDefinition } from "../model/messages.ts";

/** Written by a model: any field may be missing, or of any type. */
export type ToolInput = Record<string, unknown>;

export const string = { type: "string" };
export const integer = (usual: number) => ({ type: "integer", default: usual });

export function tool(
  name: string,
  properties: Record<string, object>,
  required: string[],
  says: string[],
): ToolDefinition {
  const input_schema = { type: "object" as const, properties, ...(required.length > 0 && { required }) };
  return { name, description: says.join(" "), input_schema };
}

/** The input as a card can show it. */
export function seenInput(input: ToolInput): ToolInput {
  return JSON.parse(JSON.stringify(input), (_, value) => (typeof value === "string" ? withoutUnseen(value) : value));
}

/** A whole number from 1 to `most`; absent when the value is no number. */
export function countUpTo(most: number, value: unknown): number | undefined {
  return typeof value === "number" && Number.isFinite(value) ? clamp(Math.floor(value), 1, most) : undefined;
}

/** What a chat shows of a tool's result. */
export function peek(text: string): string {
  return clip(text, 200);
}

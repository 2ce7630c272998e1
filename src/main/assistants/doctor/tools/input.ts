import type { ToolInput } from "../../chat/tools.ts";

/** Empty when it is absent. A model often leaves the quotes off a handle or a knob's value. */
export function textOf(input: ToolInput, field: string): string {
  const value = input[field] ?? "";
  if (typeof value === "object") throw new Error(`${field} must be text`);
  return String(value);
}

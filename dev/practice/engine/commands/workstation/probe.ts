import type { Call } from "../../call.ts";
import type { CommandResult } from "../../Engine.ts";

export const call: Call = {};

/** Starts, finds itself well, and ends. */
export default async function probe(): Promise<CommandResult> {
  return { success: true, detail: "ready" };
}

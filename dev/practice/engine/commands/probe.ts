import type { CommandResult } from "../Engine.ts";

/** Starts, finds itself well, and ends. */
export default async function probe(): Promise<CommandResult> {
  return { success: true, detail: "ready" };
}

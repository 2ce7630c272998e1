// What a verb is given, and how it answers.
import type { WatchtowerCommandResult } from "../../shared/channels/upkeep/watchtower.ts";
import type { CommandArgs } from "./arguments.ts";

export type Verb = (call: Call) => Answer | Promise<Answer>;
export type Answer = Omit<WatchtowerCommandResult, "commandId">;

export interface Call {
  commandId: string;
  args: CommandArgs;
  expiresAtMs: number | null;
  machineLabel: string;
  /** For a verb that answers "acked": what came of it. However early that is known, it goes out second. */
  answerLater(answer: Answer): void;
}

/** The web app keeps no more of a result than this many characters of JSON. */
const REPLY_RESULT_JSON_BUDGET = 4000;

export const done = (result: Answer["result"]): Answer => ({ state: "done", result });
export const acked = (result: Answer["result"]): Answer => ({ state: "acked", result });
export const failed = (error: string, more?: Answer["result"]): Answer => ({
  state: "failed",
  result: { error, ...more },
});

export function fitsBudget(result: Answer["result"]): boolean {
  return JSON.stringify(result).length <= REPLY_RESULT_JSON_BUDGET;
}

// What the engine is told to do: the person's own words, and nothing beside them but resolved facts.
import { isDeepStrictEqual } from "node:util";
import { cut, oneLine } from "../../../../../shared/text.ts";

const WORKFLOW_GOAL_MAX = 600;
const USER_REQUEST_MAX = 320;
const RESOLVED_MAX = 220;
const CLOSING = "Anything the request does not specify: keep the software's default — never invent a value.";

interface Words {
  userRequest?: string;
  resolved?: string;
}

export function composeWorkflowGoal(words: Words): string {
  return cut(goalOf(fittedToGoal(words)), WORKFLOW_GOAL_MAX);
}

/** As much of both as the engine is told. Where the goal would be too long, the facts give way. */
export function fittedToGoal(words: Words): Words {
  const excess = goalOf(collapsed(words, USER_REQUEST_MAX, RESOLVED_MAX)).length - WORKFLOW_GOAL_MAX;
  return collapsed(words, USER_REQUEST_MAX, RESOLVED_MAX - Math.max(0, excess));
}

export function fitsGoal(words: Words): boolean {
  return isDeepStrictEqual(fittedToGoal(words), collapsed(words));
}

function collapsed({ userRequest = "", resolved = "" }: Words, requestMax = Infinity, resolvedMax = Infinity): Words {
  return { userRequest: collapse(userRequest, requestMax), resolved: collapse(resolved, resolvedMax) };
}

function goalOf({ userRequest, resolved }: Words): string {
  return `Request, in the user's own words: "${userRequest}".${resolved && ` Resolved facts: ${resolved}.`} ${CLOSING}`;
}

function collapse(text: string, most: number): string {
  const line = oneLine(text);
  return line.length > most ? `${cut(line, most - 1).trimEnd()}…` : line.replace(/[.\s]+$/, "");
}

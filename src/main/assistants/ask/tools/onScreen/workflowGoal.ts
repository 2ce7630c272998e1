// What the engine is told to do: the person's own words, and nothing beside them but resolved facts.
import { cut, oneLine } from "../../../text.ts";

const WORKFLOW_GOAL_MAX = 600;
const USER_REQUEST_MAX = 320;
const RESOLVED_MAX = 220;
const CLOSING = "Anything the request does not specify: keep the software's default — never invent a value.";

/** Where the goal would be too long, the facts give way. */
export function composeWorkflowGoal({ userRequest = "", resolved = "" }): string {
  const withFactsOf = (most: number) => {
    const facts = collapse(resolved, most);
    const request = `Request, in the user's own words: "${collapse(userRequest, USER_REQUEST_MAX)}".`;
    return `${request}${facts && ` Resolved facts: ${facts}.`} ${CLOSING}`;
  };
  const goal = withFactsOf(RESOLVED_MAX);
  const excess = goal.length - WORKFLOW_GOAL_MAX;
  return excess > 0 ? cut(withFactsOf(RESOLVED_MAX - excess), WORKFLOW_GOAL_MAX) : goal;
}

function collapse(text: string, most: number): string {
  const line = oneLine(text);
  return line.length > most ? `${cut(line, most - 1).trimEnd()}…` : line.replace(/[.\s]+$/, "");
}

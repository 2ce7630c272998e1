import { inflightChildCount } from "../engine/process/children.ts";
import { overlayHoldsScreen } from "../overlay/current.ts";

/** Whether the agent has the screen, or is about to: our windows then stay where they are. */
export function screenBusy(): boolean {
  return inflightChildCount() > 0 || overlayHoldsScreen();
}

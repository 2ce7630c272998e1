import { inflightChildCount } from "../engine/process/children.ts";
import { overlayHoldsScreen } from "../overlay/current.ts";
import { isLiveCallOverlayActive } from "../overlay/side/liveCall.ts";

/** Whether the agent has the screen, or is about to, or a phone call is on: our windows then stay where they are. */
export function screenBusy(): boolean {
  return inflightChildCount() > 0 || overlayHoldsScreen() || isLiveCallOverlayActive();
}

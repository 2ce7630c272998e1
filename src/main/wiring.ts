import { busyElsewhere, watchScreenRun } from "./engine/ports.ts";
import { inflightChildCount } from "./engine/run/children.ts";
import { isAutomationOverlayActive, overlayHoldsScreen } from "./overlay/current.ts";
import { openAgentLane } from "./overlay/trace/agentLane.ts";
import { screenBusy } from "./shell/busy.ts";

/** Every question that a room asks upwards, and who answers it. */
export function connectRooms(): void {
  watchScreenRun.connect(openAgentLane);
  busyElsewhere.connect(() => (isAutomationOverlayActive() ? "overlay" : null));
  screenBusy.connect(() => (inflightChildCount() > 0 ? "run" : overlayHoldsScreen() ? "overlay" : null));
}

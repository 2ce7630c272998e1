import { busyElsewhere, watchScreenRun } from "./engine/ports.ts";
import { isAutomationOverlayActive } from "./overlay/current.ts";
import { isLiveCallOverlayActive } from "./overlay/side/liveCall.ts";
import { openAgentLane } from "./overlay/trace/agentLane.ts";

/** Every question that a room asks upwards, and who answers it. */
export function connectRooms(): void {
  watchScreenRun.connect(openAgentLane);
  busyElsewhere.connect(() =>
    isAutomationOverlayActive() ? "overlay" : isLiveCallOverlayActive() ? "live-call" : null,
  );
}

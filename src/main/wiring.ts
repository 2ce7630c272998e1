import { busyElsewhere, watchScreenRun } from "./engine/ports.ts";
import { getCuaVersionInfo } from "./engine/version/versionInfo.ts";
import { isAutomationOverlayActive } from "./overlay/current.ts";
import { isLiveCallOverlayActive } from "./overlay/side/liveCall.ts";
import { openAgentLane } from "./overlay/trace/agentLane.ts";
import { runningEngineVersion } from "./watchtower/incidents/engineVersion.ts";

/** Every question that a room asks upwards, and who answers it. */
export function connectRooms(): void {
  runningEngineVersion.connect(async () => getCuaVersionInfo().running);
  watchScreenRun.connect(openAgentLane);
  busyElsewhere.connect(() =>
    isAutomationOverlayActive() ? "overlay" : isLiveCallOverlayActive() ? "live-call" : null,
  );
}

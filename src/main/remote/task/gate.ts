// A task from afar never waits in line and never takes the mouse from other work: it starts now, or is refused.
import { isPopularTaskInFlight } from "../../engine/gates/oneRun.ts";
import { isDemoUnderWay } from "../../learning/demo/demoManager.ts";
import { workstationIdleSeconds } from "../../platform/idleness/idle.ts";
import { isPmsScreenWanted } from "../../tasks/screen/pmsScreen.ts";
import { isPageBusy } from "../../webApp/claims/busyClaims.ts";
import { isRendererRecording } from "../../webApp/claims/recordingClaims.ts";

export interface GateState {
  /** A run or a demo has the screen, or waits for it. What the engine does off screen is in nobody's way. */
  inFlight: boolean;
  recording: boolean;
  pageBusy: boolean;
  idleSeconds: number | null;
}

export function gateState(): GateState {
  return {
    inFlight: isPopularTaskInFlight() || isPmsScreenWanted() || isDemoUnderWay(),
    recording: isRendererRecording(),
    pageBusy: isPageBusy(),
    idleSeconds: workstationIdleSeconds(),
  };
}

export function runTaskGateReason({ inFlight, recording, pageBusy, idleSeconds }: GateState, minIdleS: number) {
  if (inFlight) return "busy";
  if (recording) return "recording_in_flight";
  if (pageBusy) return "page_busy";
  return (idleSeconds ?? 0) < minIdleS ? "not_idle" : null;
}

// Shadow learning: with the clinic's consent the engine watches the daily work, and proposes the jobs that come back.
import type { ShadowStatus } from "../../../shared/channels/clinic/learning.ts";
import { getSettings } from "../../base/settings.ts";
import { cachedCliStatus } from "./cli.ts";
import { setShadowConsent } from "./consent.ts";
import { mining } from "./mining.ts";
import { clearMineTimers, ensureMineTimers } from "./miningSchedule.ts";
import { readRecorderStatus, startShadowRecorder, stopRecorderForGood } from "./recorder.ts";
import { shadowIsOn, shadowSettings } from "./state.ts";

export function initShadowLearning(): void {
  if (getSettings().shadowPurgeOwed) {
    void setShadowConsent({ accepted: false });
  } else if (shadowIsOn()) {
    void startShadowRecorder();
    ensureMineTimers();
  }
}

export function shutdownShadowLearning(): void {
  clearMineTimers();
  stopRecorderForGood();
}

export async function getShadowStatus(): Promise<ShadowStatus> {
  const engine = await cachedCliStatus();
  return {
    enabled: shadowIsOn(),
    recorder: readRecorderStatus(),
    ...engine,
    lastMineAt: shadowSettings().lastMineAt ?? null,
    lastMine: mining.lastSummary,
  };
}

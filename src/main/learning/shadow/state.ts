// What the files of shadow learning share: its block of the settings, and how the recorder stands.
import type { ShadowRecorderStatus } from "../../../shared/channels/clinic/learning.ts";
import type { Settings } from "../../../shared/settings.ts";
import { getSettings, saveSettings } from "../../base/settings.ts";
import { shadowLearningEnabled } from "../../watchtower/consentGates.ts";

type ShadowSettings = NonNullable<Settings["shadowLearning"]>;

export const recorderStatus: Omit<ShadowRecorderStatus, "restartsThisHour"> = {
  running: false,
  sinceTs: null,
  events: 0,
  sessionFile: null,
  suspended: false,
  lastHeartbeatTs: null,
  lastError: null,
  downReason: "disabled",
};

/** There is no consent, whatever the switch says: the recorder found none, or a no wasn't saved. It holds until a yes. */
export const consentMark = { refused: false };

export function shadowIsOn(): boolean {
  return shadowLearningEnabled(getSettings());
}

export function shadowSettings(): ShadowSettings {
  return getSettings().shadowLearning ?? {};
}

export function patchShadowSettings(patch: ShadowSettings, purge: Pick<Settings, "shadowPurgeOwed"> = {}): void {
  saveSettings({ shadowLearning: { ...shadowSettings(), ...patch }, ...purge });
}

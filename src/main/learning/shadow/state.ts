// What the files of shadow learning share: its block of the settings, and how the recorder stands.
import type { ShadowRecorderStatus } from "../../../shared/channels/learning.ts";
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

/** The recorder found no consent in the engine's own record. That holds until a person consents again. */
export const consentMark = { refused: false };

export function shadowIsOn(): boolean {
  return shadowLearningEnabled(getSettings());
}

export function shadowSettings(): ShadowSettings {
  return getSettings().shadowLearning ?? {};
}

export function patchShadowSettings(patch: ShadowSettings): void {
  saveSettings({ shadowLearning: { ...shadowSettings(), ...patch } });
}

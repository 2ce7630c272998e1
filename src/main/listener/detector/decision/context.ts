// What is known besides the sound, and how it makes the detector bolder or more careful.

import { clamp } from "../../../../shared/clamp.ts";
import type { RoomListenerConfig } from "../config.ts";

/** Null is "nobody can tell", which neither helps nor hinders. */
export interface RoomContext {
  recordingActive: boolean;
  micBusyElsewhere: boolean;
  scheduledAppointmentNow: boolean | null;
  pmsPatientOpen: boolean | null;
  /** Since a recording ended, or another program let go of the microphone. */
  msSinceLastEnd: number | null;
  snoozedUntilMs: number | null;
  dismissalsToday: number;
}

export function defaultRoomContext(): RoomContext {
  return {
    recordingActive: false,
    micBusyElsewhere: false,
    scheduledAppointmentNow: null,
    pmsPatientOpen: null,
    msSinceLastEnd: null,
    snoozedUntilMs: null,
    dismissalsToday: 0,
  };
}

/** The score to reach, and how long to hold it. */
export interface Bar {
  threshold: number;
  requiredMs: number;
}

export function barFor(config: RoomListenerConfig, context: RoomContext, conservative: boolean, speakerScore = 1): Bar {
  const { scheduledAppointmentNow, pmsPatientOpen, dismissalsToday } = context;
  let threshold = config.holdThreshold;
  if (conservative) threshold += config.conservativeThresholdBoost;
  if (pmsPatientOpen) threshold -= config.patientOpenThresholdRelief;
  if (scheduledAppointmentNow) threshold -= config.scheduledThresholdRelief;

  let requiredMs = config.basePromptMs + config.oneVoiceExtraMs * (1 - clamp(speakerScore, 0, 1));
  if (scheduledAppointmentNow === false) requiredMs += config.noScheduleExtraMs;
  if (pmsPatientOpen) requiredMs -= config.patientOpenReliefMs;
  requiredMs *= 1 + config.dismissalFactor * dismissalsToday;
  if (conservative) requiredMs *= config.conservativeDurationFactor;
  return { threshold, requiredMs: Math.max(config.minPromptMs, requiredMs) };
}

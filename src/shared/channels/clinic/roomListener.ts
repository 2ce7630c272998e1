import { z } from "zod";
import { anyPage, event, request, webApp } from "../channel.ts";

const requestId = z.string().min(1).max(64);

export const reportRoomListenerStart = z.object({
  requestId,
  ok: z.boolean(),
  reason: z.string().max(64).nullish(),
});

export const reportRoomListenerCheck = z.object({
  requestId,
  verdict: z.string().min(1).max(32),
  unavailable: z.string().max(32).nullish(),
  words: z.number().min(0).max(1_000_000).optional(),
  seconds: z.number().min(0).max(86_400).optional(),
});

/** The web app is to start recording the visit that was heard. */
export interface RoomStartRequest {
  requestId: string;
  reason: "auto" | "accepted" | "confirmed";
}

/** The web app is to say whether what it hears is a visit. */
export interface RoomCheckRequest {
  requestId: string;
  deadlineMs: number;
}

export interface RoomListenerStatus {
  enabled: boolean;
  state: "off" | "idle" | "listening" | "prompting" | "unavailable";
  detail?: string;
}

/** What keeps the microphone loud enough, and how the last look at it went. */
export interface MicGuardStatus {
  enabled: boolean;
  running: boolean;
  device: string | null;
  volumePercent: number | null;
  muted: boolean | null;
  corrections: number;
  lastCorrectionAt: string | null;
  lastCheckAt: string | null;
  lastError: string | null;
  downReason: "stopped" | "disabled" | "script_write_failed" | "restarting" | "too_many_restarts" | null;
}

/** Hearing that a visit has begun, and the microphone's own state. */
export const roomChannels = {
  EVENT_ROOM_LISTENER_START_REQUESTED: event<RoomStartRequest>()("tarnel:roomListener:startRequested"),
  REPORT_ROOM_LISTENER_START: request("tarnel:roomListener:startResult", webApp).takes(reportRoomListenerStart),
  EVENT_ROOM_LISTENER_CHECK_REQUESTED: event<RoomCheckRequest>()("tarnel:roomListener:checkRequested"),
  EVENT_ROOM_LISTENER_CHECK_CANCELLED: event<{ requestId: string }>()("tarnel:roomListener:checkCancelled"),
  REPORT_ROOM_LISTENER_CHECK: request("tarnel:roomListener:checkResult", webApp).takes(reportRoomListenerCheck),
  GET_ROOM_LISTENER_STATUS: request("tarnel:roomListener:status", anyPage).gives<RoomListenerStatus>(),
  MIC_GUARD_STATUS: request("tarnel:micGuard:status", anyPage).gives<MicGuardStatus>(),
};

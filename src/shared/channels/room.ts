/*
 * Declares the exchange in which the program asks the web app by event to start recording or to
 * check what it hears, and the web app reports back by request. The reports carry a requestId so
 * that an answer can be matched to its question.
 */
import { z } from "zod";
import { anyPage, event, request, webApp } from "./channel.ts";

/**
 * Shared by both reports as a shorthand property, so renaming it would rename the field on the
 * wire.
 */
const requestId = z.string().min(1).max(64);

export const reportRoomListenerStart = z.object({
  requestId,
  ok: z.boolean(),
  reason: z.string().max(64).nullish(),
});

/**
 * The verdict is any word of 1 to 32 characters, so its reader needs a default case. Seconds stop
 * at 86,400, which is one day.
 */
export const reportRoomListenerCheck = z.object({
  requestId,
  verdict: z.string().min(1).max(32),
  unavailable: z.string().max(32).nullish(),
  words: z.number().min(0).max(1_000_000).optional(),
  seconds: z.number().min(0).max(86_400).optional(),
});

/** Hearing that a visit has begun, and the microphone's own state. */
export const roomChannels = {
  EVENT_ROOM_LISTENER_START_REQUESTED: event<unknown>()("tarnel:roomListener:startRequested"),
  REPORT_ROOM_LISTENER_START: request("tarnel:roomListener:startResult", webApp).takes(reportRoomListenerStart),
  EVENT_ROOM_LISTENER_CHECK_REQUESTED: event<unknown>()("tarnel:roomListener:checkRequested"),
  EVENT_ROOM_LISTENER_CHECK_CANCELLED: event<unknown>()("tarnel:roomListener:checkCancelled"),
  REPORT_ROOM_LISTENER_CHECK: request("tarnel:roomListener:checkResult", webApp).takes(reportRoomListenerCheck),
  GET_ROOM_LISTENER_STATUS: request("tarnel:roomListener:status", anyPage).gives<unknown>(),
  MIC_GUARD_STATUS: request("tarnel:micGuard:status", anyPage).gives<unknown>(),
};

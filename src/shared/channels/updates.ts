/*
 * Declares the requests for updating the program and for reading and dismissing the news of a new
 * version, with separate channels for its engine.
 */
import { z } from "zod";
import { anyPage, event, request } from "./channel.ts";

/**
 * Nothing, {} and { toVersion: "2" } all pass, so a reader must handle a missing version. Null or
 * a misspelt key is refused.
 */
const dismissed = z.strictObject({ toVersion: z.string().max(64).optional() }).optional();

/** New versions of the program and of its engine. */
export const updateChannels = {
  UPDATE_NOW: request("tarnel:update:now", anyPage).gives<{ ok: true; tarnel: string; engine: string }>(),
  GET_UPDATE_WHATS_NEW: request("tarnel:update:whatsNew:get", anyPage).gives<unknown>(),
  DISMISS_UPDATE_WHATS_NEW: request("tarnel:update:whatsNew:dismiss", anyPage).takes(dismissed).gives<{ ok: true }>(),
  GET_CUA_VERSION: request("tarnel:cua:version:get", anyPage).gives<unknown>(),
  GET_CUA_WHATS_NEW: request("tarnel:cua:whatsNew:get", anyPage).gives<unknown>(),
  DISMISS_CUA_WHATS_NEW: request("tarnel:cua:whatsNew:dismiss", anyPage).takes(dismissed).gives<unknown>(),
  EVENT_UPDATE_AVAILABLE: event<unknown>()("tarnel:event:updateAvailable"),
};

import { z } from "zod";
import { anyPage, event, request } from "../channel.ts";

const dismissed = z.strictObject({ toVersion: z.string().max(64).optional() }).default({});

export interface WhatsNewView {
  /** The version runs, and nobody has put its news away yet. */
  pending: boolean;
  fromVersion: string;
  toVersion: string;
  releaseNotes: string[];
  installedAt: string | null;
}

export interface CuaVersionInfo {
  running: string | null;
  source: "bundled" | "ota" | "unknown";
  bundled: string | null;
  latest: string | null;
  updateAvailable: boolean;
  heldBackReason: string | null;
}

export interface CuaWhatsNewView {
  pending: boolean;
  fromVersion: string | null;
  toVersion: string;
  notes: string[];
}

/** New versions of the program and of its engine. */
export const updateChannels = {
  UPDATE_NOW: request("tarnel:update:now", anyPage).gives<{ ok: true; tarnel: string; engine: string }>(),
  GET_UPDATE_WHATS_NEW: request("tarnel:update:whatsNew:get", anyPage).gives<WhatsNewView | null>(),
  DISMISS_UPDATE_WHATS_NEW: request("tarnel:update:whatsNew:dismiss", anyPage).takes(dismissed).gives<{ ok: true }>(),
  GET_CUA_VERSION: request("tarnel:cua:version:get", anyPage).gives<CuaVersionInfo>(),
  GET_CUA_WHATS_NEW: request("tarnel:cua:whatsNew:get", anyPage).gives<CuaWhatsNewView | null>(),
  DISMISS_CUA_WHATS_NEW: request("tarnel:cua:whatsNew:dismiss", anyPage).takes(dismissed).gives<{ ok: boolean }>(),
  EVENT_UPDATE_AVAILABLE: event()("tarnel:event:updateAvailable"),
};

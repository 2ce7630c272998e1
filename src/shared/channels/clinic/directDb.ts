import { z } from "zod";
import { adapterIdSchema } from "../../records/writes.ts";
import { request, webAppAndSettings } from "../channel.ts";

export interface DirectDbStatus {
  adapterId: "open-dental";
  credsSaved: boolean;
  healthy: boolean;
  lastTestAt?: string;
  patientCount?: number;
  writesAllowed: boolean;
  writesDefault: "on";
  config?: { host: string; port: number; database: string; user: string };
}

export type DetectedConfig =
  | { found: false }
  | {
      found: true;
      source: string;
      config: { host: string; port: number; database: string; user: string; password?: string };
    };

export type SavedCredentials = { ok: true; patientCount?: number } | { ok: false; error: string };

export type ClearedCredentials =
  { ok: true; hadCredentials: boolean } | { ok: false; hadCredentials: boolean; error: string };

/** The connection to Open Dental's database. */
export const directDbChannels = {
  SAVE_ADAPTER_CREDENTIALS: request("tarnel:settings:saveAdapterCredentials", webAppAndSettings)
    .takes(z.object({ adapterId: adapterIdSchema, creds: z.record(z.string(), z.unknown()) }))
    .gives<SavedCredentials>(),
  DETECT_OPEN_DENTAL_CONFIG: request(
    "tarnel:directDb:detectOpenDentalConfig",
    webAppAndSettings,
  ).gives<DetectedConfig>(),
  GET_DIRECT_DB_STATUS: request("tarnel:directDb:getStatus", webAppAndSettings).gives<DirectDbStatus>(),
  CLEAR_DIRECT_DB: request("tarnel:directDb:clear", webAppAndSettings).gives<ClearedCredentials>(),
  SET_DIRECT_DB_WRITES_ALLOWED: request("tarnel:directDb:setWritesAllowed", webAppAndSettings)
    .takes(z.strictObject({ allowed: z.boolean() }))
    .gives<{ ok: true }>(),
};

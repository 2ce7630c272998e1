/*
 * Declares the requests by which the web app reads, saves, merges and deletes a clinic's job
 * rules, and reinstates, reverts or checks a correction. Save, update and delete answer with a
 * rule or with a refusal and its reason. Merge checks at most 500 rows at a time against a looser
 * remote shape and reports how many were rejected. Update accepts only "active" or "disabled", so
 * "deleted" has its own request and "trial" can't be set through these fields.
 */
import { z } from "zod";
import { id, request, upTo, webApp } from "../channel.ts";

/**
 * Accepts undefined or an object, and strips unknown keys, so { a: 1 } arrives as {}. Null is
 * refused.
 */
const noFields = z.object({}).optional();

/** One rule as the web app keeps it. */
export const prefRemoteRowSchema = z.object({
  schema: upTo(64).optional(),
  pref_id: id(64),
  scope: z.object({ pms_id: id(64), task_id: id(64) }),
  text: upTo(1024),
  source: upTo(16).optional(),
  field_key: upTo(64).nullable().optional(),
  status: upTo(16).optional(),
  rev: z.int().min(0).max(1_000_000).optional(),
  created_at: upTo(64).optional(),
  updated_at: upTo(64).optional(),
  created_by: upTo(64).optional(),
  updated_by: upTo(64).optional(),
  origin_receipt_id: upTo(128).nullable().optional(),
});

/** One rule of how this clinic wants a job done. */
export interface AgentPreference {
  /**
   * Stricter than prefRemoteRowSchema, where this field may be absent and source and status are
   * any short strings. A remote row must be narrowed and its gaps filled before it fits this type.
   */
  schema: "agent-preference/v1";
  pref_id: string;
  scope: { pms_id: string; task_id: string };
  text: string;
  source: "pick" | "typed";
  field_key: string | null;
  /** A deleted rule is kept so that every workstation learns of its end. */
  status: "active" | "trial" | "disabled" | "deleted";
  rev: number;
  created_at: string;
  updated_at: string;
  created_by: string;
  updated_by: string;
  origin_receipt_id: string | null;
}

/**
 * The ok field tells the two cases apart: reason can be read only after ok has been found false.
 */
type Refused = { ok: false; reason: string };
export type PrefStoreResult = { ok: true; pref: AgentPreference } | Refused;

/** By rule, the successful runs that had it in effect. */
export type AppliedPreferences = Record<string, { count: number; last_at: string; last_receipt_id: string | null }>;

/** A person's own version of a core job, and how it fares. */
export interface AdjustmentRow {
  prefId: string;
  jobLabel: string;
  yourVersionName: string;
  text: string;
  source: "pick" | "typed";
  /**
   * The page sends "reinstate" or "revert", but a state comes back in these words, and then only
   * "auto-reverted" or "unchecked".
   */
  state: "unchecked" | "checked" | "needs-recheck" | "auto-reverted";
  inEffect: boolean;
  appliedCount: number;
  fallbacks: number;
  createdAt: string;
  checkedAt: string | null;
}

/**
 * A plain set of fields, not a schema, so that save, update and delete can spread it into their
 * own objects. Each of them therefore requires clinicId. Merge declares its own clinicId, which
 * may be null or absent.
 */
const owner = { clinicId: id(64), userId: upTo(64).optional() };

/** How this clinic wants its jobs done, and the corrections on trial. */
export const preferenceChannels = {
  PREFS_LIST: request("tarnel:prefs:list", webApp).takes(noFields).gives<{ preferences: AgentPreference[] }>(),
  PREFS_SAVE: request("tarnel:prefs:save", webApp)
    .takes(
      z.strictObject({
        ...owner,
        pmsId: id(64),
        taskId: id(64),
        text: id(4000),
        source: z.enum(["pick", "typed"]),
        fieldKey: upTo(64).nullable().optional(),
        originReceiptId: upTo(128).nullable().optional(),
      }),
    )
    .gives<PrefStoreResult>(),
  PREFS_UPDATE: request("tarnel:prefs:update", webApp)
    .takes(
      z.object({
        ...owner,
        prefId: id(64),
        text: id(4000).optional(),
        status: z.enum(["active", "disabled"]).optional(),
      }),
    )
    .gives<PrefStoreResult>(),
  PREFS_DELETE: request("tarnel:prefs:delete", webApp)
    .takes(z.object({ ...owner, prefId: id(64) }))
    .gives<PrefStoreResult>(),
  PREFS_MERGE: request("tarnel:prefs:merge", webApp)
    .takes(z.object({ clinicId: upTo(64).nullish(), rows: z.array(prefRemoteRowSchema).max(500) }))
    .gives<{ ok: boolean; count: number; dirty: string[]; rejected: number }>(),
  PREFS_MARK_SYNCED: request("tarnel:prefs:markSynced", webApp)
    .takes(z.object({ prefId: id(64), rev: z.int().min(0).max(1_000_000) }))
    .gives<{ ok: boolean; cleared: boolean }>(),
  PREFS_APPLIED: request("tarnel:prefs:applied", webApp).takes(noFields).gives<{ applied: AppliedPreferences }>(),
  PREFS_ADOPT_CLINIC: request("tarnel:prefs:adoptClinic", webApp)
    .takes(z.object({ clinicId: id(64) }))
    .gives<{ ok: boolean; changed: boolean; removed: number }>(),
  ADJUSTMENTS_LIST: request("tarnel:adjustments:list", webApp).takes(noFields).gives<{ rows: AdjustmentRow[] }>(),
  ADJUSTMENTS_SET_STATE: request("tarnel:adjustments:setState", webApp)
    .takes(z.object({ prefId: id(128), state: z.enum(["reinstate", "revert"]) }))
    .gives<{ ok: true; state: "auto-reverted" | "unchecked" } | Refused>(),
  ADJUSTMENTS_RUN_CHECK: request("tarnel:adjustments:runCheck", webApp)
    .takes(z.object({ prefId: id(128) }))
    .gives<{ ok: true; taskId: string; jobLabel: string; armed?: true } | Refused>(),
};

// The engine's short "shadow" commands, and what it last said of its own state.
import { hostname } from "node:os";
import type { ShadowConsentRecord, ShadowStatus } from "../../../shared/channels/clinic/learning.ts";
import { asText, isJsonObject } from "../../../shared/json.ts";
import { messageOf } from "../../base/log.ts";
import { parseLastJsonObject } from "../../engine/output/result.ts";
import { runCUACommand } from "../../engine/run/command.ts";
import { flagWith } from "../../engine/run/flagWith.ts";
import { TOS_CONSENT_VERSION } from "../../watchtower/consentGates.ts";
import { type Fields, numbersOf, textsOf } from "../engineValues.ts";

const ONESHOT_TIMEOUT_MS = 60_000;
const CLI_STATUS_TTL_MS = 60_000;
const DEFAULT_RETENTION_DAYS = 30;

export async function runShadowCli(args: string[], timeoutMs = ONESHOT_TIMEOUT_MS): Promise<Fields> {
  const { stdout, exitCode } = await runCUACommand(args, { timeoutMs, suspendShadowCapture: false });
  const result = parseLastJsonObject(stdout);
  if (!result) throw new Error(`shadow CLI '${args.join(" ")}' printed no JSON result (exit ${exitCode})`);
  return result;
}

/** Whose recordings these are, who allowed them, and for how long they are kept. */
export interface Grant {
  clinicId: string;
  grantedBy: string;
  retentionDays: number;
}

export function completeGrant({ clinicId, grantedBy, retentionDays }: Partial<Grant>): Grant {
  return {
    clinicId: clinicId?.trim() || hostname() || "local",
    grantedBy: grantedBy?.trim() || TOS_CONSENT_VERSION,
    retentionDays: retentionDays ?? DEFAULT_RETENTION_DAYS,
  };
}

/** Writes the consent into the engine's own record, without which its recorder refuses to run. */
export async function syncConsent({ clinicId, grantedBy, retentionDays }: Grant): Promise<ShadowConsentRecord | null> {
  const who = [...flagWith("--clinic-id", clinicId), ...flagWith("--granted-by", grantedBy)];
  const { ok, error, consent } = await runShadowCli([
    "shadow",
    "consent",
    "set",
    ...who,
    "--retention-days",
    String(retentionDays),
  ]);
  if (ok !== true) throw new Error(asText(error) || "consent set returned ok:false");
  return coerceConsent(consent);
}

type CliStatus = Pick<ShadowStatus, "cli" | "cliError">;

const known: CliStatus = { cli: null, cliError: null };
let askedAt = Number.NEGATIVE_INFINITY;
let refreshing: Promise<void> | null = null;

/** Waits only while nothing is known. An engine that fails is asked once a minute, like one that answers. */
export async function cachedCliStatus(): Promise<CliStatus> {
  const refreshed = performance.now() - askedAt > CLI_STATUS_TTL_MS ? refreshCliStatus() : refreshing;
  if (!known.cli) await refreshed;
  return { ...known };
}

/** Never fails. */
export function refreshCliStatus(): Promise<void> {
  refreshing ??= askForStatus().finally(() => {
    askedAt = performance.now();
    refreshing = null;
  });
  return refreshing;
}

async function askForStatus(): Promise<void> {
  try {
    const { ok, consent, sessions, proposals } = await runShadowCli(["shadow", "status"]);
    known.cli = {
      ok: ok === true,
      consent: coerceConsent(consent),
      sessions: numbersOf(sessions, "count", "total_events"),
      proposals: numbersOf(proposals, "proposed", "approved", "dismissed", "already_owned"),
    };
    known.cliError = null;
  } catch (error) {
    known.cliError = messageOf(error);
  }
}

function coerceConsent(consent: unknown): ShadowConsentRecord | null {
  if (!isJsonObject(consent)) return null;
  const { active, retention_days, capture_screens } = consent;
  return {
    active: active === true,
    ...textsOf(consent, "clinic_id", "granted_by", "granted_at", "doc_version"),
    ...(typeof retention_days === "number" && { retention_days }),
    ...(typeof capture_screens === "boolean" && { capture_screens }),
  };
}

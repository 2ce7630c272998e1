// One pass of the engine over the recordings, in search of jobs that come back. One runs at a time.
import type { ShadowMineSummary } from "../../../shared/channels/clinic/learning.ts";
import { asText } from "../../../shared/json.ts";
import { messageOf } from "../../base/log.ts";
import { numbersOf } from "../engineValues.ts";
import { refreshCliStatus, runShadowCli } from "./cli.ts";
import { notifyNewProposals } from "./proposals.ts";
import { patchShadowSettings } from "./state.ts";

const MINE_TIMEOUT_MS = 10 * 60_000;
const COUNTS = [
  "sessions_mined",
  "sessions_skipped",
  "trajectories",
  "proposals_created",
  "proposals_updated",
  "retention_deleted",
] as const;

export const mining = {
  /** The recorder has captured something since the last pass began. */
  captureActivity: false,
  lastStartedAt: Number.NEGATIVE_INFINITY,
  lastSummary: null as ShadowMineSummary | null,
};

let pass: Promise<ShadowMineSummary> | null = null;
let eventsAtLastBeat = 0;

/** Runs a pass, or joins the one in flight. Never fails. */
export function shadowMineNow(): Promise<ShadowMineSummary> {
  pass ??= minePass().finally(() => {
    pass = null;
  });
  return pass;
}

export function passInFlight(): Promise<ShadowMineSummary> | null {
  return pass;
}

/** How many events the recorder's session holds by now. */
export function noteCapturedEvents(events: number): void {
  if (events > 0 && events !== eventsAtLastBeat) mining.captureActivity = true;
  eventsAtLastBeat = events;
}

async function minePass(): Promise<ShadowMineSummary> {
  mining.captureActivity = false;
  mining.lastStartedAt = performance.now();
  try {
    const result = await runShadowCli(["shadow", "mine"], MINE_TIMEOUT_MS);
    const ok = result.ok === true;
    const error = ok ? "" : asText(result.error);
    mining.lastSummary = { ok, ...numbersOf(result, ...COUNTS), ...(error && { error }) };
    if (ok) patchShadowSettings({ lastMineAt: new Date().toISOString() });
    await refreshCliStatus();
    // What wasn't announced now is announced after the next pass.
    if (ok) await notifyNewProposals().catch(() => {});
  } catch (error) {
    mining.lastSummary = { ok: false, error: messageOf(error) };
  }
  return mining.lastSummary;
}

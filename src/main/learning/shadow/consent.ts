// A person allows shadow learning, or takes that back. The last request wins, and off means off at once.
import type { ShadowConsentResult } from "../../../shared/channels/clinic/learning.ts";
import { asText } from "../../../shared/json.ts";
import { log, messageOf } from "../../base/log.ts";
import { oneAtATime } from "../../base/time/oneAtATime.ts";
import { completeGrant, type Grant, refreshCliStatus, runShadowCli, syncConsent } from "./cli.ts";
import { passInFlight } from "./mining.ts";
import { clearMineTimers, ensureMineTimers } from "./miningSchedule.ts";
import { forgetRecorderFailures, readRecorderStatus, startShadowRecorder, stopShadowRecorder } from "./recorder.ts";
import { consentMark, patchShadowSettings, recorderStatus, shadowIsOn } from "./state.ts";

const REVOKED = "consent was revoked";

/** The engine's consent record is changed by one request at a time, in the order in which they came. */
const inTurn = oneAtATime();
let revokes = 0;

export function setShadowConsent(input: Partial<Grant> & { accepted: boolean }): Promise<ShadowConsentResult> {
  if (!input.accepted) return revoke();
  const revokesBefore = revokes;
  return inTurn(() => accept(completeGrant(input), () => revokes !== revokesBefore));
}

/** After the settings were saved: a switch that is off stops the recorder. What it has recorded stays. */
export async function stopShadowIfSwitchedOff(): Promise<void> {
  if (!shadowIsOn()) await standDown();
}

async function accept(grant: Grant, revokedSince: () => boolean): Promise<ShadowConsentResult> {
  if (revokedSince()) return refused(REVOKED);
  try {
    patchShadowSettings({ enabled: true, ...grant, grantedAt: new Date().toISOString() });
    forgetRecorderFailures();
    const consent = await syncConsent(grant);
    const { doc_version: docVersion, granted_at: grantedAt } = consent ?? {};
    const told = { ...(docVersion && { docVersion }), ...(grantedAt && { grantedAt }) };
    patchShadowSettings(told, { shadowPurgeOwed: revokedSince() });
    if (!revokedSince()) await startShadowRecorder();
    if (revokedSince() || !shadowIsOn()) return refused(REVOKED);
    ensureMineTimers();
    void refreshCliStatus();
    return { ok: true, enabled: true, consent, recorder: readRecorderStatus() };
  } catch (error) {
    switchOff();
    await standDown();
    return refused(revokedSince() ? REVOKED : `consent sync failed: ${messageOf(error)}`);
  }
}

function revoke(): Promise<ShadowConsentResult> {
  revokes += 1;
  switchOff({ shadowPurgeOwed: true });
  clearMineTimers();
  const stopped = stopShadowRecorder();
  return inTurn(async () => {
    await stopped;
    await passInFlight();
    try {
      const { ok, error, purged_sessions: purged } = await runShadowCli(["shadow", "consent", "revoke", "--purge"]);
      void refreshCliStatus();
      if (ok !== true) return refused(asText(error) || "revoke returned ok:false");
      // The switch as well: had it stayed on in a file that couldn't be written, the next launch would record again.
      patchShadowSettings({ enabled: false }, { shadowPurgeOwed: false });
      const purgedSessions = typeof purged === "number" && { purgedSessions: purged };
      return { ok: true, enabled: false, consent: null, ...purgedSessions, recorder: readRecorderStatus() };
    } catch (error) {
      return refused(
        `revoke/purge failed: ${messageOf(error)} — recording is stopped, but stored sessions may remain; use Revoke again to retry the purge`,
      );
    }
  });
}

/** When it can't be saved, the recorder must stop, and stay down, all the same. */
function switchOff(purge?: { shadowPurgeOwed: true }): void {
  try {
    patchShadowSettings({ enabled: false }, purge);
  } catch (error) {
    consentMark.refused = true;
    log("shadow-recorder", `the switch could not be saved: ${messageOf(error)}`);
  }
}

async function standDown(): Promise<void> {
  clearMineTimers();
  await stopShadowRecorder();
  if (!shadowIsOn()) recorderStatus.downReason = "disabled";
}

function refused(error: string): ShadowConsentResult {
  return { ok: false, enabled: false, recorder: readRecorderStatus(), error };
}

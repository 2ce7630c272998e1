// A damaged runtime is repaired by installing the running version anew. This is the one repairer, and the verdict on it.
import { rmSync } from "node:fs";
import { app } from "electron";
import { IPC } from "../../../shared/channels/index.ts";
import type { WatchtowerCommandResult } from "../../../shared/channels/upkeep/watchtower.ts";
import { discardFiles } from "../../base/files/folders.ts";
import { messageOf } from "../../base/log.ts";
import { TARNEL_VERSION } from "../../base/texts/version.ts";
import { pause } from "../../base/time/timing.ts";
import { startShadowRecorder } from "../../learning/shadow/recorder.ts";
import { desktop, nativeWindowAvailable } from "../../platform/desktop.ts";
import { waitForRelay } from "../../watchtower/crashes/relay.ts";
import { tarnelMachineLabel } from "../../watchtower/incidents/incident.ts";
import { reportWatchtowerIncident } from "../../watchtower/incidents/reportIncident.ts";
import { broadcast } from "../../webApp/broadcast.ts";
import { downloadToFile, feedConfig, fetchText } from "../installer/feed.ts";
import { appUpdatePath } from "../installer/folder.ts";
import { quitToInstall } from "../installer/quitToInstall.ts";
import { deskIsIdle } from "../installer/safeMoment.ts";
import { sha512OfFile } from "../installer/sha512.ts";
import { checkNowAndMaybeInstall } from "../program/appUpdates.ts";
import { type ProbeVerdict, probeVerdictKind } from "../runtime/probeVerdict.ts";
import { isCommandId, reconcileLatchAfterProbe, withCommandId } from "./latch.ts";
import { fileLatchStore } from "./latchStore.ts";
import { declinedAtOnce, logRepair, type RepairRequest, type RepairStartResult, repairIncident } from "./outcome.ts";
import { createRuntimeRepairer } from "./repairer.ts";
import { endEngineChildren, repairBusyReason, showNotice } from "./workstation.ts";

const DOWNLOAD_DIR_NAME = "repair-download";
const REPAIR_DOWNLOAD_TIMEOUT_MS = 30 * 60_000;
const ANSWER_RELAY_WAIT_MS = 5 * 60_000;
const ANSWER_SETTLE_MS = 2000;
const ANSWER_REPEAT_MS = 20_000;

/**
 * The path is a function, so the folder is worked out at each read or write and not while the
 * module loads.
 */
const latch = fileLatchStore(() => appUpdatePath("runtime-repair.json"));

const repairer = createRuntimeRepairer({
  isPackaged: () => app.isPackaged && nativeWindowAvailable(),
  cuaHomeOverride: () => Boolean(process.env.CORVANE_CUA_HOME),
  appVersion: TARNEL_VERSION,
  latch,
  report: reportWatchtowerIncident,
  feedConfig,
  fetchText,
  updateNow: checkNowAndMaybeInstall,
  async download({ url, fileName }) {
    // Leftovers of an earlier download go first, so the folder holds one installer at most.
    removeDownloads();
    const path = appUpdatePath(DOWNLOAD_DIR_NAME, fileName);
    return { path, ...(await downloadToFile(url, path, { timeoutMs: REPAIR_DOWNLOAD_TIMEOUT_MS })) };
  },
  verifySignature: (path) => desktop().signatureReport(path),
  sha512File: sha512OfFile,
  discardDownload: discardFiles,
  busy: repairBusyReason,
  workstationIdle: deskIsIdle,
  showNotice,
  endEngineChildren,
  restartRecorder: () => void startShadowRecorder(),
  quitToInstall: (path, whyNot) => quitToInstall("repair", path, whyNot),
});

/** Never rejects. */
export function startRuntimeRepair(request: RepairRequest): Promise<RepairStartResult> {
  // An error that isn't a Decline ends here as a declined result without a reason, whose summary
  // reads "declined: internal".
  return repairer.start(request).catch((error) => {
    logRepair(`start failed: ${messageOf(error).slice(0, 160)}`);
    return declinedAtOnce(TARNEL_VERSION);
  });
}

/** Judges the attempt that the last process made, and answers whoever commanded it. */
export function settleRepairAfterLaunchProbe(verdict: ProbeVerdict): void {
  // Kept for the answer at the end, because the settled latch has its pendingCommandId cleared.
  const before = latch.read();
  const settled = reconcileLatchAfterProbe(before, TARNEL_VERSION, verdict);
  // A failed write is only logged, and the verdict is still reported. The file then goes on
  // awaiting one, so the next clear probe judges the same attempt again.
  if (settled && !latch.write(settled.latch)) logRepair("could not update the repair latch");
  // Without an incident nothing is reported: either the latch awaited nothing, or the attempt
  // belonged to another version, or the probe was unclear. An attempt made for 1.2.2 and probed
  // under 1.2.3 is closed without a success or a failure.
  if (!settled?.incident) {
    const isClear = probeVerdictKind(verdict) !== "unknown";
    if (!isClear) logRepair(`probe ${verdict} — a pending repair stays unjudged until a clear probe`);
    return;
  }
  const worked = settled.incident === "runtime_repair_succeeded";
  // Only a failure carries the probe's verdict as its reason.
  reportWatchtowerIncident(repairIncident(settled.incident, worked ? undefined : verdict));
  const how = worked ? "worked — latch cleared" : "did NOT fix the runtime — not trying again for this version";
  logRepair(`repair of ${TARNEL_VERSION} ${how}`);
  // Not awaited, since the answer may wait minutes for the relay and the caller shouldn't.
  if (before?.pendingCommandId) void answerRemoteRepair(before.pendingCommandId, worked);
}

export function cleanupRepairDownloads(): void {
  // A repair under way may be using the folder, so it is cleared only between repairs.
  if (!repairer.busy()) removeDownloads();
}

export function remoteCommandSeen(commandId: string): boolean {
  return latch.read()?.commandIds.includes(commandId) ?? false;
}

/**
 * False means that the id has the wrong form or the file couldn't be written. The id is appended
 * without being looked for, so callers ask remoteCommandSeen first if a repeat matters. Only the
 * newest twenty are kept. On a corrupt latch this writes a readable one that still bars unforced
 * repairs of this version.
 */
export function recordRemoteCommand(commandId: string): boolean {
  return isCommandId(commandId) && latch.write(withCommandId(latch.read(), TARNEL_VERSION, commandId));
}

/** Twice, for a page that has only just come back may miss it. */
async function answerRemoteRepair(commandId: string, worked: boolean): Promise<void> {
  const outcome = worked ? { outcome: "repaired" } : { outcome: "repair_did_not_fix", error: "repair_did_not_fix" };
  const answer: WatchtowerCommandResult = {
    commandId,
    state: worked ? "done" : "failed",
    result: { ...outcome, running_version: TARNEL_VERSION, machine_label: tarnelMachineLabel() },
  };
  // A relay that doesn't mount in five minutes doesn't cancel the answer; it only gets a line in
  // the log.
  if (!(await waitForRelay(ANSWER_RELAY_WAIT_MS))) {
    logRepair(`no relay mounted within ${ANSWER_RELAY_WAIT_MS / 60_000} min — answering anyway`);
  }
  // The pauses add up: the first answer goes out 2 seconds after the wait, the second 20 seconds
  // later, at 22. Both carry the same commandId, so the receiver can tell a repeat.
  for (const ms of [ANSWER_SETTLE_MS, ANSWER_REPEAT_MS]) {
    await pause(ms);
    broadcast(IPC.WATCHTOWER_COMMAND_RESULT, answer);
  }
}

function removeDownloads(): void {
  try {
    // With force, a folder that isn't there is no error.
    rmSync(appUpdatePath(DOWNLOAD_DIR_NAME), { recursive: true, force: true });
  } catch {
    // An installer that still runs holds its file; the next start finds it free.
  }
}

// The three ways to a repair: the check after the start, a run that misses the engine, and the maker's command.
import { app } from "electron";
import { log, messageOf } from "../../base/log.ts";
import { TARNEL_VERSION } from "../../base/texts/version.ts";
import { doneWithin, pause } from "../../base/time/timing.ts";
import { reportWatchtowerIncident } from "../../watchtower/incidents/reportIncident.ts";
import { declinedAtOnce, type RepairRequest, type RepairStartResult } from "../repair/outcome.ts";
import { probeRuntime } from "./probe.ts";
import { importErrorNamesEnginePackage, judgePair, type ProbeVerdict } from "./probeVerdict.ts";

const SELF_CHECK_DELAY_MS = 20_000;
const SELF_CHECK_RETRY_DELAY_MS = 60_000;
const SELF_CHECK_FAIL_RETRY_DELAY_MS = 15_000;
const INCIDENT_FLUSH_MS = 5000;
const IMPORT_CONFIRM_MAX_WAIT_MS = 5 * 60_000;

const repairs = () => import("../repair/runtimeRepairHost.ts");

const health = Promise.withResolvers<boolean>();
let launchVerdict: ProbeVerdict | null = null;
let importErrorTakenUp = false;

export function initRuntimeSelfCheck(): void {
  if (!app.isPackaged) health.resolve(true);
  else runRuntimeSelfCheck().catch((error) => say(`failed: ${messageOf(error)}`));
}

/** Whether the runtime passed its check. Waits until there is a verdict, so whoever asks needs a limit of their own. */
export function runtimeIsHealthy(): Promise<boolean> {
  return health.promise;
}

/** Only the first of a process is looked into. */
export function noteEngineImportError(stderrTail: string): void {
  if (!app.isPackaged || importErrorTakenUp || !importErrorNamesEnginePackage(stderrTail)) return;
  importErrorTakenUp = true;
  confirmImportErrorAndRepair().catch((error) => {
    say(`import-error confirmation failed: ${messageOf(error).slice(0, 160)}`);
  });
}

export async function requestRemoteRepair(command: Omit<RepairRequest, "trigger">): Promise<RepairStartResult> {
  const { force, commandId } = command;
  const { recordRemoteCommand, remoteCommandSeen, startRuntimeRepair } = await repairs();
  if (app.isPackaged && commandId && remoteCommandSeen(commandId)) {
    say(`remote repair declined: command ${commandId} already ran`);
    return declinedAtOnce(TARNEL_VERSION, "command_replayed");
  }
  const verdict = app.isPackaged && !force ? await probeRuntime() : null;
  if (verdict && verdict !== "fail") {
    say(`remote repair declined: the vendored probe says ${verdict}`);
    if (commandId) recordRemoteCommand(commandId);
    const summary = `declined: not_damaged (probe ${verdict}; send force:true to reinstall anyway)`;
    return { ...declinedAtOnce(TARNEL_VERSION, "not_damaged"), summary };
  }
  return startRuntimeRepair({ trigger: "remote", force, commandId });
}

async function runRuntimeSelfCheck(): Promise<void> {
  await pause(SELF_CHECK_DELAY_MS);
  const first = await probeRuntime();
  const second = first === "ok" ? first : await probeAgain(first);
  const judged = judgePair(first, second);
  const { cleanupRepairDownloads, settleRepairAfterLaunchProbe } = await repairs();
  launchVerdict = judged;
  health.resolve(judged === "ok");
  settleRepairAfterLaunchProbe(judged);
  cleanupRepairDownloads();
  if (judged === "ok") return;

  say(`vendored CUA runtime FAILED the import probe (${first}, then ${second})`);
  reportWatchtowerIncident({
    source: "tarnel",
    errorCode: "runtime_corrupt",
    taskId: "runtime_self_check",
    lane: "runtime",
    escalationReason: judged,
  });
  if (judged !== "fail") return say(`not a damage signal (${first}, then ${second}) — no repair`);
  await pause(INCIDENT_FLUSH_MS);
  await repair("self_check");
}

async function confirmImportErrorAndRepair(): Promise<void> {
  await doneWithin(health.promise, IMPORT_CONFIRM_MAX_WAIT_MS);
  if (launchVerdict === "fail") return say("import error: the launch self-check already owns this damage");
  const first = await probeRuntime();
  const last = first === "fail" ? await probeAgain(first) : first;
  if (last !== "fail") return say(`import error not confirmed by the vendored probe (${last}) — no repair`);
  say("import error confirmed by the vendored probe — starting the repair");
  await repair("import_error");
}

async function probeAgain(first: ProbeVerdict): Promise<ProbeVerdict> {
  await pause(first === "timeout" ? SELF_CHECK_RETRY_DELAY_MS : SELF_CHECK_FAIL_RETRY_DELAY_MS);
  return probeRuntime();
}

async function repair(trigger: RepairRequest["trigger"]): Promise<void> {
  const { startRuntimeRepair } = await repairs();
  say(`repair: ${(await startRuntimeRepair({ trigger })).summary}`);
}

function say(line: string): void {
  log("runtime-check", line);
}

// An update or a repair, asked for from afar. Both keep their own rules on when they may disturb somebody.
import { messageOf } from "../../base/log.ts";
import { checkNow } from "../../updates/overTheAir/engineUpdates.ts";
import { checkNowAndMaybeInstall } from "../../updates/program/appUpdates.ts";
import { requestRemoteRepair } from "../../updates/runtime/runtimeSelfCheck.ts";
import { namesThisMachine, repairForceArg } from "../arguments.ts";
import { type Answer, acked, type Call, done, failed } from "../verb.ts";

const SUMMARY_MAX_CHARS = 300;

interface LaneEnd {
  text: string;
  hasFailed: boolean;
}

export async function updateNow({ args }: Call): Promise<Answer> {
  const target = args.target === "app" || args.target === "cua" ? args.target : "both";
  const app = target === "cua" ? null : await endOf(updateProgram);
  const cua = target === "app" ? null : await endOf(updateEngine);
  const state = [app, cua].some((lane) => lane && !lane.hasFailed) ? "done" : "failed";
  return { state, result: { target, ...(app && { app: app.text }), ...(cua && { cua: cua.text }) } };
}

export async function repairRuntime({ commandId, args, machineLabel, answerLater }: Call): Promise<Answer> {
  if (!namesThisMachine(args, machineLabel)) return failed("target_required");
  const force = repairForceArg(args.force);
  const repair = await requestRemoteRepair({ force, commandId });
  const { state, reason, runningVersion: running_version, feedVersion } = repair;
  const result = {
    state,
    force,
    running_version,
    summary: repair.summary.slice(0, SUMMARY_MAX_CHARS),
    ...(feedVersion && { feed_version: feedVersion }),
    ...(reason && { reason }),
  };
  if (state === "declined") {
    return reason === "command_replayed" ? acked({ ...result, replayed: true }) : failed("repair_declined", result);
  }
  if (state !== "reinstalling") return done(result);
  // Of a repair that gets as far as its installer, the next process answers.
  repair.completion
    .then(({ outcome, reason = "internal" }) => {
      if (outcome !== "declined") return;
      answerLater(failed("repair_declined", { reason, running_version, machine_label: machineLabel }));
    })
    .catch(() => {});
  return acked({ ...result, accepted: true });
}

async function updateProgram(): Promise<LaneEnd> {
  const text = await checkNowAndMaybeInstall();
  return { text, hasFailed: text.startsWith("check failed") };
}

async function updateEngine(): Promise<LaneEnd> {
  const check = await checkNow();
  const text = "reason" in check ? `${check.status}: ${check.reason}` : `${check.status} ${check.version}`;
  return { text, hasFailed: check.status === "error" };
}

async function endOf(lane: () => Promise<LaneEnd>): Promise<LaneEnd> {
  try {
    const { text, hasFailed } = await lane();
    return { text: text.slice(0, SUMMARY_MAX_CHARS), hasFailed };
  } catch (error) {
    return { text: `error: ${messageOf(error).slice(0, 200)}`, hasFailed: true };
  }
}

// The card after a run that went well: the person approves the result, refines it, or lets it go.
import { cuaVerdictTimedOutPayloadSchema } from "../../../shared/channels/clinic/automation.ts";
import { IPC } from "../../../shared/channels/index.ts";
import type { SuccessState } from "../../../shared/chrome/overlayState.ts";
import { makeFailure } from "../../../shared/runs/failure.ts";
import type { RiskClass } from "../../../shared/runs/lane.ts";
import { log, messageOf } from "../../base/log.ts";
import { pause, within } from "../../base/time/timing.ts";
import {
  SETTLE_ACK_LINGER_MS,
  SETTLE_DWELL_MS,
  SETTLE_LEGACY_HOLD_MS,
  SETTLE_MAX_HOLD_MS,
  SETTLE_SAVED_LINGER_MS,
} from "../../overlay/waits/settle.ts";
import { readEnvelope } from "../../preferences/envelope.ts";
import { noteCheckArmed, noteChecked } from "../../preferences/ledgers/adjustments.ts";
import { updatePref } from "../../preferences/store.ts";
import { enqueueFleetEvent } from "../../watchtower/fleetQueue.ts";
import { noteUserReportedRun } from "../../watchtower/notices/reportRunFailure.ts";
import { mintRunId } from "../../watchtower/runIds.ts";
import { broadcast } from "../../webApp/broadcast.ts";
import { type FinishedJob, laneOf, type Panes, panesOn } from "../corrections/finishedJob.ts";
import { pick } from "../corrections/picker.ts";
import { getReceiptStore } from "../receipts/ReceiptStore.ts";
import { settleHeadline, settleQuestion } from "./gate.ts";
import { recordRunVerdict } from "./recordVerdict.ts";
import { ladderProgressCopy } from "./trustLadder.ts";

const APPROVED_HEADLINE = "Thanks — that run is on the record";
const LADDER_STATS_WAIT_MS = 2000;
const SETTLE_LADDER_LINGER_MS = 2800;

const SETTLE_FLEET_CODES = {
  approved: "settle_approved",
  refine: "settle_refined",
  dismissed: "settle_dismissed",
  expired: "settle_expired",
};

export interface SettleInput extends FinishedJob {
  /** The headline of a task that has none of its own. */
  taskLabel: string;
  /** The engine had no leave to change anything. */
  rehearsed?: boolean;
  /** The web app isn't told when the card of a read goes unanswered. */
  isRead: boolean;
  mandatory?: boolean;
  riskClass: RiskClass | null;
  /** The correction that the run tried out, by its preference id. */
  checking?: string;
  checkingInEffect?: boolean;
  /** Null when the engine did not say what it applied. */
  checkingApplied?: boolean | null;
}

/** Resolves when the card is done with, and never rejects. Closing the overlay is left to the caller. */
export async function runSettleFlow(run: SettleInput): Promise<void> {
  try {
    const panes = panesOn(run.overlay);
    const verdict = await askForVerdict(run, panes);
    const superseded = verdict === "expired" && run.mandatory && !run.overlay.isOwner();
    count(run, superseded ? "settle_superseded_by_run" : SETTLE_FLEET_CODES[verdict]);
    if (verdict === "approved") await approve(run, panes);
    if (verdict === "refine") await refine(run, panes);
    if (verdict === "expired" && !run.isRead) tellOfNoVerdict(run);
  } catch (error) {
    log("settle", `flow threw: ${messageOf(error)}`);
  }
}

/** For a run that has no id of its own to count its verdict under. */
export function mintSettleRunId(): string {
  return `settle_${Date.now().toString(36)}`;
}

async function askForVerdict(run: SettleInput, { paint }: Panes) {
  const mandatory = run.mandatory === true;
  paint({
    kind: "settle",
    headline: settleHeadline(run.taskId, run.taskLabel, run.rehearsed),
    detail: settleQuestion(run.taskId),
    dwellMs: SETTLE_DWELL_MS,
    settledAtMs: Date.now(),
    mandatory,
    canRefine: true,
    ...laneOf(run),
  });
  count(run, "settle_shown");
  const holdMs = mandatory ? SETTLE_MAX_HOLD_MS : SETTLE_LEGACY_HOLD_MS;
  return (await run.overlay.waitForSettleVerdict(holdMs, { mandatory })).kind;
}

async function approve(run: SettleInput, { paint }: Panes): Promise<void> {
  const say = (pane: Omit<SuccessState, "kind">) => paint({ kind: "success", ...pane, ...laneOf(run) });
  if (run.checking) {
    if (!usedCorrection(run)) {
      const told = say({
        headline: "That run didn't use your version.",
        detail: "I've left it saved but not in use — try it once more while you watch.",
        incomplete: true,
      });
      if (told) noteCheckArmed(run.checking);
      return pause(SETTLE_SAVED_LINGER_MS);
    }
    promote(run.checking);
  }
  say({ headline: APPROVED_HEADLINE });
  const thanksRead = pause(SETTLE_ACK_LINGER_MS);
  const stats = await within(record(run, true), LADDER_STATS_WAIT_MS, null);
  const line = ladderProgressCopy(stats, { trustBefore: run.lane?.skill_trust, riskClassHint: run.riskClass });
  await (line && say({ headline: APPROVED_HEADLINE, detail: line }) ? pause(SETTLE_LADDER_LINGER_MS) : thanksRead);
}

/** A run that did without the correction says nothing about it, however well it went. */
function usedCorrection({ checkingInEffect: inEffect, checkingApplied: applied }: SettleInput): boolean {
  if (inEffect && applied !== false) return true;
  log(
    "settle",
    `check approved but the rule was not in effect (inEffect=${inEffect}, applied=${applied}) — not promoting`,
  );
  return false;
}

function promote(prefId: string): void {
  try {
    const clinicId = readEnvelope().clinic_id;
    if (!clinicId) return;
    const promoted = updatePref({ clinicId, prefId, status: "active" });
    if (promoted.ok || promoted.reason === "no_change") noteChecked(prefId);
    else log("settle", `check not promoted (${promoted.reason})`);
  } catch (error) {
    log("settle", `check promotion failed: ${messageOf(error)}`);
  }
}

async function refine(run: SettleInput, panes: Panes): Promise<void> {
  void record(run, false);
  if (run.receiptId) await markAsReported(run.receiptId);
  const notice = noteUserReportedRun({ runId: mintRunId(), taskId: run.taskId, pmsId: run.pmsId, lane: run.lane });
  await pick(run, panes, notice.runId);
}

async function markAsReported(receiptId: string): Promise<void> {
  try {
    const receipts = getReceiptStore();
    const receipt = await receipts.get(receiptId);
    if (receipt) await receipts.save({ ...receipt, failure: makeFailure("user_reported", null, "") });
  } catch (error) {
    log("settle", `receipt verdict stamp failed: ${messageOf(error)}`);
  }
}

function record({ pmsId, plannerTaskId, runId, skillLibraryRoot }: SettleInput, clean: boolean) {
  return recordRunVerdict({ pmsId, plannerTaskId, runId, skillLibraryRoot, clean, humanConfirmed: true });
}

/** The web app can ask later, and needs the fields that the run met for that. */
function tellOfNoVerdict({ runId, taskId, pmsId, receiptId, observed }: SettleInput): void {
  const fields = observed.map(({ key, chosen, options }) => ({ key, ...(chosen && { chosen }), options }));
  const unanswered = { runId, taskId, pmsId, receiptId, atMs: Date.now(), fields };
  broadcast(IPC.EVENT_CUA_VERDICT_TIMED_OUT, cuaVerdictTimedOutPayloadSchema.parse(unanswered));
}

function count({ pmsId, taskId }: SettleInput, code: string): void {
  void enqueueFleetEvent({ source: "cua_task", kind: "task_outcome", code, pms_id: pmsId, task_id: taskId });
}

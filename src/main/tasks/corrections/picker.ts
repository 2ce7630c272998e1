// Asks what should have been different: a field, its value, and the very sentence that will be remembered.
import { IPC } from "../../../shared/channels/index.ts";
import type { CoreJobIdentity } from "../../../shared/runs/coreJobs.ts";
import { log, messageOf } from "../../base/log.ts";
import { pause } from "../../base/time/timing.ts";
import { ask, type CorrectionPane, PICK_FLOW_MAX_MS } from "../../overlay/waits/corrections.ts";
import { SETTLE_SAVED_LINGER_MS } from "../../overlay/waits/settle.ts";
import { readEnvelope } from "../../preferences/envelope.ts";
import { savePref } from "../../preferences/store.ts";
import { armTrialCompose, beginTrial } from "../../preferences/trials.ts";
import { rebroadcastLastCuaRunFailureWithTeach } from "../../watchtower/notices/noticeMemory.ts";
import { broadcast } from "../../webApp/broadcast.ts";
import { type FinishedJob, laneOf, type Panes } from "./finishedJob.ts";
import { heavyLeg } from "./heavyLeg.ts";
import { buildPickRows, buildValueOptions, composePrefSentenceForLabel, type PickRow } from "./prefFields.ts";

const PICK_HEADLINE = "What should I have done differently?";
const PICK_HINT = "Nothing is saved until you've seen the sentence.";
const CONFIRM_HEADLINE = "Here's what I'll remember";
const CONFIRM_SAVE = "Save this";
const SAVED_HEADLINE = "Saved. I'll use it next time.";
const TEACH_ROW = "Show me how — I'll walk you through it";
const SOMETHING_ELSE_ROW = "Something else — I'll write it out in Corvane";
const TEACH_HANDOFF_HEADLINE = "Open Corvane to show it the step";
const TEACH_HANDOFF_FAILED_HEADLINE = "Couldn't open the walkthrough — use Teach in Corvane";
const LADDER_EXIT = "Never mind";
const LADDER_BACK = "Back";

const APPLIES_PHRASE = new Map([
  ["write_note", "every note I write"],
  ["chart_write", "every chart entry I make"],
  ["calendar_sync", "every schedule I read"],
  ["find_overdue", "every overdue search"],
  ["find_condition", "every condition search"],
  ["open_patient", "every chart I open"],
  ["read_record", "every record I read"],
  ["identity_enrich", "every patient I match"],
]);

interface PickInput extends FinishedJob {
  /** The run failed: what is saved is on trial until a person has seen it work. */
  correction?: { job: CoreJobIdentity; failedRunId: string; failedStep: number | null };
}

type Ask = (pane: CorrectionPane) => Promise<string | null>;

/** With "recorder" the overlay shows the recording, or why there is none, and must stay up. */
type PickEnd = "done" | "recorder";

/** `noticeRunId` names the notice from which the web app can teach. The last question may stay on the overlay. */
export async function pick(run: PickInput, panes: Panes, noticeRunId: string): Promise<PickEnd> {
  const rows = buildPickRows(run.pmsId, run.plannerTaskId, run.observed);
  const deadlineMs = Date.now() + PICK_FLOW_MAX_MS;
  const askInTime: Ask = (pane) => ask(panes.paint, panes.generation, deadlineMs, pane);
  for (;;) {
    const answer = await askInTime({
      headline: PICK_HEADLINE,
      question: "",
      options: [...rows.map(({ label }) => label), TEACH_ROW, SOMETHING_ELSE_ROW],
      hint: PICK_HINT,
      cancelLabel: LADDER_EXIT,
    });
    if (answer === TEACH_ROW) return handOverToTeach(run, panes, noticeRunId);
    if (answer === SOMETHING_ELSE_ROW) handOverToComposer(run);
    const row = rows.find(({ label }) => label === answer);
    if (!row || (await pickValue(run, row, panes, askInTime)) !== "back") return "done";
  }
}

async function pickValue(run: PickInput, row: PickRow, panes: Panes, askInTime: Ask): Promise<"back" | "done"> {
  const { field, observed } = row;
  const options = buildValueOptions(row);
  if (options.length === 0) {
    handOverToComposer(run, field.key);
    return "done";
  }
  for (;;) {
    const value = await askInTime({
      headline: `What should the ${field.label.toLowerCase()} have been?`,
      question: "",
      options,
      hint: PICK_HINT,
      cancelLabel: LADDER_BACK,
    });
    if (value === null) return "back";
    const sentence = options.includes(value) && composePrefSentenceForLabel(field, value, observed?.chosen);
    if (!sentence) return "done";
    const confirmed = await askInTime({
      headline: CONFIRM_HEADLINE,
      question: `"${sentence}"`,
      consequence: appliesSentence(run),
      options: [CONFIRM_SAVE],
      hint: "",
      cancelLabel: LADDER_BACK,
    });
    if (confirmed === CONFIRM_SAVE) await save(run, field.key, sentence, panes);
    if (confirmed !== null) return "done";
  }
}

function appliesSentence({ plannerTaskId, displayName }: PickInput): string {
  const runs = APPLIES_PHRASE.get(plannerTaskId) ?? "every run of this task";
  return `This applies to ${runs} in ${displayName}. You can change or remove it any time under Agent → What I've learned.`;
}

async function save(run: PickInput, fieldKey: string, text: string, { paint }: Panes): Promise<void> {
  const { pmsId, plannerTaskId: taskId, receiptId: originReceiptId, correction } = run;
  const clinicId = readEnvelope().clinic_id ?? "";
  const status = correction ? "trial" : "active";
  const saved = savePref({ clinicId, pmsId, taskId, text, source: "pick", fieldKey, originReceiptId, status });
  if (!saved.ok) {
    log("settle", `save refused (${saved.reason}) — handing off`);
    return handOverToComposer(run, fieldKey);
  }
  if (correction) {
    beginTrial(saved.pref.pref_id);
    paint({
      kind: "success",
      headline: `Saved as your version of ${correction.job.label}.`,
      detail: "I haven't tried it yet — run it once while you watch and I'll start using it.",
      incomplete: true,
    });
  } else {
    paint({ kind: "success", headline: SAVED_HEADLINE });
  }
  await pause(SETTLE_SAVED_LINGER_MS);
}

async function handOverToTeach(run: PickInput, { paint }: Panes, noticeRunId: string): Promise<PickEnd> {
  if (run.correction) {
    const { job, failedRunId: runId, failedStep: step } = run.correction;
    try {
      await heavyLeg(job, { ...run, runId, step, code: null }, paint);
      return "recorder";
    } catch (error) {
      log("settle", `recorder hand-off failed: ${messageOf(error)}`);
    }
  }
  // Without an id the newest notice would go out, whichever run it is about.
  const sent = noticeRunId !== "" && rebroadcastLastCuaRunFailureWithTeach({ runId: noticeRunId });
  const headline = sent ? TEACH_HANDOFF_HEADLINE : TEACH_HANDOFF_FAILED_HEADLINE;
  paint({ kind: "success", headline, incomplete: true, ...laneOf(run) });
  await pause(SETTLE_SAVED_LINGER_MS);
  return "done";
}

/** The person writes the rule out in the web app. */
function handOverToComposer(
  { pmsId, plannerTaskId: taskId, receiptId, correction }: PickInput,
  fieldKey?: string,
): void {
  if (correction) armTrialCompose({ pmsId, taskId });
  broadcast(IPC.EVENT_PREF_COMPOSE_REQUESTED, {
    pmsId,
    taskId,
    ...(receiptId && { receiptId }),
    ...(fieldKey && { fieldKey }),
  });
}

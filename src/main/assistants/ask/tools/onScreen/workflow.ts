// Any task that can be said in words, done on screen.
import type { ChangeKind } from "../../../../../shared/channels/clinic/askAnything.ts";
import { clip, cut, oneLine } from "../../../../../shared/text.ts";
import { adapterRegistry } from "../../../../adapters/registry.ts";
import { mintRunId } from "../../../../watchtower/runIds.ts";
import { classifyChangeKind } from "../../../approvals/changeKinds.ts";
import type { ApprovalDraft } from "../../../approvals/createApprovalGate.ts";
import { announceHandoff, requireAskAnythingApproval } from "../../../approvals/gate.ts";
import { approvalRowsForWorkflow, extractPatient } from "../../../approvals/workflowRows.ts";
import type { ToolInput } from "../../../chat/tools.ts";
import { cuaWriteAdapterFor, knowsAllPatients, todaysChartsOf } from "../adapters.ts";
import { EVERYBODY } from "../reads/patients.ts";
import { unavailable } from "../reads/unavailable.ts";
import { answered, optionalText, requiredText, type Tool } from "../tool.ts";
import { DECLINED, patientToWriteFor } from "../writes/approval.ts";
import { launchScreenRun } from "./screenRun.ts";
import { composeWorkflowGoal, fitsGoal, fittedToGoal } from "./workflowGoal.ts";

type Workflow = ReturnType<typeof readWorkflow>;

const WORKFLOW_NAME_MAX = 80;

const NO_RUNNER =
  "This adapter has no on-screen agent runner on this machine. Tell the user that this connection cannot drive the screen yet. Do not claim that the task was done, or that it is impossible.";
const HANDED_TO_STAFF = {
  applied: false,
  handoff: true,
  reason: "handed to staff",
  note: "This is clinic configuration, which the agent never changes. A staff member does it in the practice software's own settings. Nothing was changed.",
};
const TOO_LONG =
  "user_request and goal are too long to reach the on-screen agent whole. Nothing was changed: call again with shorter ones.";
const OUT_OF_TIME = "the run hit its time budget — the result may be incomplete";
const GOT_STUCK =
  "The agent got stuck, and the screen now offers to teach it this task. Tell the user that they can show it once, and it will do it alone next time.";

export const runRunPmsWorkflow: Tool = async (input, ctx) => {
  const workflow = readWorkflow(input);
  const { runId, goal, name, writes } = workflow;
  const runner = cuaWriteAdapterFor(ctx.adapterId);
  if (!runner) return unavailable({ success: false }, NO_RUNNER);
  if (writes) {
    const { userRequest, resolved } = workflow;
    // Where the software can't be asked, it knows nobody.
    const names = await namesKnown(ctx.adapterId, workflow).catch(() => undefined);
    const change = { workflowName: name, goal: userRequest, resolved, ...names };
    const draft = draftFor(workflow, classifyChangeKind(change));
    if (draft.kind === "clinic_config") {
      announceHandoff(draft);
      return answered({ success: false, ...HANDED_TO_STAFF });
    }
    // Cut short, "all but the last" would be all.
    if (!fitsGoal(workflow)) throw new Error(TOO_LONG);
    if (!(await requireAskAnythingApproval(draft, ctx, change))) return answered({ success: false, ...DECLINED });
    ctx.onWrite();
  }
  const run = await launchScreenRun(
    runner,
    ctx,
    { runId, toolName: "run_pms_workflow", taskId: "do-task", label: name, writes, params: { goal, name } },
    { allowWrite: writes },
  );
  const { success, detail, mode, partial, rowCount, rows } = run;
  const outOfTime = partial && { partial, note: OUT_OF_TIME };
  const stuck = run.refusal_code === "skill_absent" && { teachable: true, note: GOT_STUCK };
  return answered({ runId, success, detail, mode, ...outOfTime, ...stuck, rowCount, rows }, run);
};

/** A goal that comes alone serves as the request. */
function readWorkflow(input: ToolInput) {
  const [userRequest, resolved] = [optionalText(input, "user_request"), optionalText(input, "goal")].filter(Boolean);
  if (!userRequest) throw new Error("user_request is required");
  const name = cut(oneLine(requiredText(input, "workflow_name")), WORKFLOW_NAME_MAX);
  const goal = composeWorkflowGoal({ userRequest, resolved });
  return { runId: mintRunId(), userRequest, resolved, goal, name, writes: input.writes === true };
}

function draftFor({ runId, userRequest, resolved, goal, name }: Workflow, kind: ChangeKind): ApprovalDraft {
  return {
    toolName: "run_pms_workflow",
    input: { goal, workflow_name: name, writes: true },
    reason: `Do this in your practice software — ${clip(userRequest)}`,
    summary: clip(userRequest, 160),
    kind,
    rows: approvalRowsForWorkflow(fittedToGoal({ userRequest, resolved }), name),
    runId,
  };
}

/**
 * The names that the task may hold, as the software has them: the schedule's, and those of the patient whom it is for. An
 * order could begin with a capital too.
 */
async function namesKnown(adapterId: string, { userRequest, resolved = "" }: Workflow) {
  const adapter = adapterRegistry.get(adapterId);
  const roster = await adapter.listScheduleRoster?.();
  const schedule = [
    ...(roster?.providers.flatMap(({ name, abbr = "" }) => [name, abbr]) ?? []),
    ...(roster?.operatories.flatMap(({ name, abbrev = "" }) => [name, abbrev]) ?? []),
  ];

  const surname = (extractPatient(resolved) ?? extractPatient(userRequest))?.name.split(" ").at(-1);
  // On screen a search may have to walk through the day's charts first.
  const isAtHand = roster || (await todaysChartsOf(adapterId)) === "read";
  const found = surname && isAtHand ? await adapter.searchPatients(surname, EVERYBODY) : [];
  const isTold = (name: string) => `${userRequest} ${resolved}`.includes(name);
  const patient = found.find(({ firstName, lastName }) => isTold(firstName) && isTold(lastName));
  return {
    schedule,
    patient: patient && (await patientToWriteFor(adapterId, patient.externalId)).names,
    needsWholeName: !knowsAllPatients(adapterId),
  };
}

// The jobs that the engine has seen people repeat: listed, announced once, and approved or dismissed by a person.

import type {
  ShadowProposal,
  ShadowProposalActResult,
  ShadowProposalsNotice,
} from "../../../shared/channels/clinic/learning.ts";
import { IPC } from "../../../shared/channels/index.ts";
import { clamp } from "../../../shared/clamp.ts";
import { asText, isJsonObject, numberIn } from "../../../shared/json.ts";
import { messageOf } from "../../base/log.ts";
import { broadcast } from "../../webApp/broadcast.ts";
import { clampText, clampTexts, numbersOf, textsOf } from "../engineValues.ts";
import { refreshCliStatus, runShadowCli } from "./cli.ts";
import { consentMark, patchShadowSettings, shadowIsOn, shadowSettings } from "./state.ts";

const STATUSES = ["proposed", "approved", "dismissed", "already_owned", "accumulating"] as const;
const PROPOSAL_TITLE_MAX_CHARS = 160;
const PROPOSAL_STEP_PREVIEW_MAX_CHARS = 60;
const PROPOSAL_STEP_PREVIEW_MAX_ITEMS = 24;
const NOTICE_TASK_NAME_MAX = 120;
const NOTICE_APP_LABEL_MAX = 60;
const NOTIFIED_IDS_CAP = 200;

export async function listShadowProposals(): Promise<{ ok: boolean; proposals: ShadowProposal[]; error?: string }> {
  try {
    const result = await runShadowCli(["shadow", "proposals", "list"]);
    const ok = result.ok === true;
    const listed = Array.isArray(result.proposals) ? result.proposals : [];
    const error = ok ? "" : asText(result.error);
    return { ok, proposals: listed.flatMap((entry) => coerceProposal(entry) ?? []), ...(error && { error }) };
  } catch (error) {
    return { ok: false, proposals: [], error: messageOf(error) };
  }
}

export async function actShadowProposal(id: string, action: "approve" | "dismiss"): Promise<ShadowProposalActResult> {
  try {
    // The engine would read it as an option.
    if (id.startsWith("-")) throw new Error('a proposal id must not begin with "-"');
    const result = await runShadowCli(["shadow", "proposals", action, id]);
    if (result.ok !== true) throw new Error(asText(result.error) || `${action} failed`);
    void refreshCliStatus();
    const status = asText(result.status) || (action === "approve" ? "approved" : "dismissed");
    const done = { ok: true, proposal_id: asText(result.proposal_id) || id, status } as const;
    if (action === "dismiss") return done;
    const draft = { draft_saved: result.draft_saved === true, ...textsOf(result, "pms_id", "task_id") };
    return { ...done, ...draft, verify: "on_next_run" };
  } catch (error) {
    return { ok: false, proposal_id: id, error: messageOf(error) };
  }
}

/** Tells the pages of the proposals that they haven't been told of. */
export async function notifyNewProposals(): Promise<void> {
  const mayAnnounce = () => !consentMark.refused && shadowIsOn();
  if (!mayAnnounce()) return;
  const { ok, proposals } = await listShadowProposals();
  if (!ok || !mayAnnounce()) return;

  const known = new Set(shadowSettings().notifiedProposalIds);
  const proposed = proposals.filter(({ status }) => status === "proposed");
  const fresh = proposed.filter(({ proposal_id }) => !known.has(proposal_id));
  const keep = proposals.filter(({ proposal_id }) => known.has(proposal_id));
  if (fresh.length === 0 && keep.length === known.size) return;
  const announced = [...keep, ...fresh].map(({ proposal_id }) => proposal_id);
  patchShadowSettings({ notifiedProposalIds: announced.slice(-NOTIFIED_IDS_CAP) });
  if (fresh.length === 0) return;
  broadcast(IPC.EVENT_SHADOW_PROPOSALS, { pending: proposed.length, fresh: fresh.map(proposalNoticeItem) });
}

function coerceProposal(entry: unknown): ShadowProposal | null {
  if (!isJsonObject(entry)) return null;
  const proposal_id = asText(entry.proposal_id).trim();
  if (!proposal_id) return null;
  const textOrNull = (value: unknown) => (value === undefined || value === null ? null : asText(value));
  const title = clampText(entry.title, PROPOSAL_TITLE_MAX_CHARS);
  const steps = clampTexts(entry.steps_preview, PROPOSAL_STEP_PREVIEW_MAX_ITEMS, PROPOSAL_STEP_PREVIEW_MAX_CHARS);
  return {
    proposal_id,
    pms_id: asText(entry.pms_id),
    app_label: asText(entry.app_label),
    matched_task_id: textOrNull(entry.matched_task_id),
    task_name: textOrNull(entry.task_name),
    ...numbersOf(entry, "n_demonstrations", "first_seen", "last_seen", "avg_steps", "median_duration_s"),
    confidence: clamp(numberIn(entry.confidence) ?? 0, 0, 1),
    status: STATUSES.find((status) => status === entry.status) ?? "proposed",
    created_at: asText(entry.created_at),
    updated_at: asText(entry.updated_at),
    ...(title && { title }),
    ...(steps.length > 0 && { steps_preview: steps }),
  };
}

function proposalNoticeItem(proposal: ShadowProposal): ShadowProposalsNotice["fresh"][number] {
  const { proposal_id, task_name, app_label, n_demonstrations, title, steps_preview } = proposal;
  return {
    proposal_id,
    task_name: task_name?.slice(0, NOTICE_TASK_NAME_MAX) || null,
    app_label: app_label.slice(0, NOTICE_APP_LABEL_MAX),
    n_demonstrations,
    ...(title && { title }),
    ...(steps_preview && { steps_preview }),
  };
}

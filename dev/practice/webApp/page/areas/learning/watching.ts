import { byId } from "../../../../../../src/pages/shared/page.ts";
import type { ShadowProposal, ShadowStatus } from "../../../../../../src/shared/channels/clinic/learning.ts";
import type { Area } from "../../Area.ts";
import { askPractice, button, element, note, onPress, row, say, sayingFailure, tarnel } from "../../parts.ts";

const DOWN: Record<string, string> = {
  disabled: "Off.",
  stopped: "Off.",
  starting: "Starting…",
  restarting: "It stopped, and starts again in a moment.",
  spawn_cooldown: "It stopped too often, and waits a quarter of an hour.",
  too_many_restarts: "It stopped too often, and stays off.",
  runtime_unhealthy: "The agent's files are damaged.",
  consent_refused: "The agent found no consent. Switch it off and on again.",
};

/** Shadow learning: the consent, the recorder's state, and the jobs that it proposes. */
export function watching(area: Area): void {
  area.section(`
    <div class="bar">
      <h2>Learning by watching</h2>
      <label class="switch"><input id="watching" type="checkbox" /> Watch the daily work</label>
      <button id="mine" type="button">Look for jobs now</button>
    </div>
    <p id="recorder" role="status"></p>
    <table id="proposals" hidden>
      <thead><tr><th>Job</th><th>Seen</th><th></th></tr></thead>
      <tbody></tbody>
    </table>
    <p id="watching-status" role="status"></p>`);
  for (const order of ["die", "hang"]) {
    area.trouble(`The watching recorder ${order}s`, async () => {
      await askPractice("/practice/recorder", { recorder: "shadow", order });
      return "It will at its next beat.";
    });
  }

  consent().addEventListener("change", () => sayingFailure(status(), () => setConsent(consent().checked)));
  onPress(byId("mine"), status(), mine);
  area.whenOpened(() =>
    sayingFailure(status(), async () => {
      consent().checked = (await tarnel.getSettings()).shadowLearning?.enabled === true;
      await Promise.all([showRecorder(), showProposals()]);
    }),
  );
  setInterval(() => !area.panel.hidden && consent().checked && sayingFailure(status(), showRecorder), 1000);
  tarnel.onShadowProposals(({ fresh }) => {
    for (const { title, task_name } of fresh) note(`Tarnel proposes a job: ${title ?? task_name}`);
    void showProposals();
  });
}

const consent = () => byId<HTMLInputElement>("watching");
const status = () => byId("watching-status");

async function setConsent(accepted: boolean): Promise<void> {
  say(status(), "");
  const answer = await tarnel.shadowSetConsent({ accepted, clinicId: "maple-street", grantedBy: "Front desk" });
  consent().checked = answer.enabled;
  await Promise.all([showRecorder(), showProposals()]);
  if (!answer.ok) throw new Error(answer.error);
  if (!accepted) say(status(), `Recordings deleted: ${answer.purgedSessions ?? 0}.`);
}

async function mine(): Promise<void> {
  const { ok, error, sessions_mined, proposals_created } = await tarnel.shadowMineNow();
  if (!ok) throw new Error(error);
  say(status(), `Recordings searched: ${sessions_mined}. New jobs: ${proposals_created}.`);
}

/** While the switch is off, the engine isn't started for this. */
async function showRecorder(): Promise<void> {
  say(byId("recorder"), consent().checked ? inWords(await tarnel.shadowStatus()) : "Off.");
}

function inWords({ recorder: { running, suspended, events, downReason, lastError } }: ShadowStatus): string {
  if (running) return `${suspended ? "Paused while the agent works" : "Watching"}. Actions seen: ${events}.`;
  return `${DOWN[downReason ?? ""] ?? downReason} ${lastError ?? ""}`;
}

async function showProposals(): Promise<void> {
  const { proposals } = consent().checked ? await tarnel.shadowListProposals() : { proposals: [] };
  byId<HTMLTableElement>("proposals").tBodies[0]?.replaceChildren(...proposals.map(proposalRow));
  byId("proposals").hidden = proposals.length === 0;
}

function proposalRow(proposal: ShadowProposal): HTMLTableRowElement {
  const decide = (label: string, action: "approve" | "dismiss") =>
    button(label, status(), async () => {
      const answer = await tarnel.shadowActProposal({ proposalId: proposal.proposal_id, action });
      await showProposals();
      if (!answer.ok) throw new Error(answer.error);
      say(status(), answer.draft_saved ? "Saved as a draft, to be checked on its next run." : "Dismissed.");
    });
  const job = new DocumentFragment();
  job.append(`${proposal.title ?? proposal.task_name} `, element("small", proposal.steps_preview?.join(" › ") ?? ""));
  const choice = new DocumentFragment();
  if (proposal.status === "proposed") choice.append(decide("Approve", "approve"), decide("Dismiss", "dismiss"));
  else choice.append(element("small", proposal.status));
  return row(job, `${proposal.n_demonstrations} times`, choice);
}

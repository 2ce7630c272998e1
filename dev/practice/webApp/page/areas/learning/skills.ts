import { byId } from "../../../../../../src/pages/shared/page.ts";
import type { TaughtSkillMeta } from "../../../../../../src/shared/channels/upkeep/fleet.ts";
import type { SampleSkill } from "../../../routes/fleet/FleetService.ts";
import type { Area } from "../../Area.ts";
import { askPractice, button, element, onPress, row, say, sayingFailure, tarnel } from "../../parts.ts";
import { jobName, softwareName } from "./names.ts";

const ORIGINS = { demo: "Shown here", "doc-draft": "A manual", explored: "Found out", fleet: "The fleet", unknown: "" };
const NEXT_PULL = "Tarnel looks 90 seconds after its start, and every 15 minutes.";

/** The workflows that the engine knows beside its core jobs, and the way in and out for those of other clinics. */
export function skills(area: Area): void {
  area.section(`
    <div class="bar">
      <h2>Skills</h2>
      <button id="fleet-news" type="button">Put news in the feeds</button>
      <button id="install-skill" type="button">Install a sample skill</button>
    </div>
    <table id="skills" hidden>
      <thead><tr><th>Skill</th><th>For</th><th>From</th><th>Trust</th><th></th></tr></thead>
      <tbody></tbody>
    </table>
    <details class="soft">
      <summary id="shareable-count"></summary>
      <ul id="shareable-skills"></ul>
    </details>
    <p id="skills-status" role="status"></p>`);
  area.whenOpened(() => sayingFailure(status(), showSkills));
  onPress(byId("install-skill"), status(), async () => say(status(), await install({})));
  onPress(byId("fleet-news"), status(), async () => {
    await askPractice("/practice/fleet/news", { clinicId: byId<HTMLSelectElement>("clinic").value });
    say(status(), `A skill is promoted, and another workstation has made a rule. ${NEXT_PULL}`);
  });
  area.trouble("A skill with a foreign signature", () => install({ foreign: true }));
  area.trouble("The feeds fail once", async () => {
    await askPractice("/practice/fleet/trouble", 500);
    return NEXT_PULL;
  });
}

const status = () => byId("skills-status");
const sample = (wish: object) => askPractice<SampleSkill>("/practice/fleet/sample-skill", wish);

async function install(wish: { foreign?: boolean }): Promise<string> {
  const { installed, detail } = await tarnel.fleetInstallSkill((await sample(wish)).skillJson);
  await showSkills();
  if (!installed) throw new Error(`Refused: ${detail}.`);
  return "Installed. It has yet to prove itself here.";
}

async function recall({ pmsId, taskId }: TaughtSkillMeta): Promise<void> {
  const { removed, detail } = await tarnel.fleetRemoveSkill(pmsId, taskId, (await sample({ taskId })).signableSha256);
  await showSkills();
  say(status(), removed ? "Recalled." : `It stays: ${detail}.`, !removed);
}

async function showSkills(): Promise<void> {
  const [taught, shareable] = await Promise.all([tarnel.listTaughtSkills(), tarnel.fleetListShareableSkills()]);
  byId<HTMLTableElement>("skills").tBodies[0]?.replaceChildren(...taught.map(skillRow));
  byId("skills").hidden = taught.length === 0;
  const offered = shareable.skills.map(({ pmsId, taskId }) => `${jobName(taskId)} (${softwareName(pmsId)})`);
  say(byId("shareable-count"), `${offered.length} proven here, and offered to other clinics`);
  byId("shareable-skills").replaceChildren(...offered.sort().map((name) => element("li", name)));
}

function skillRow(skill: TaughtSkillMeta): HTMLTableRowElement {
  const { taskId, pmsId, provenance, trust } = skill;
  const action = provenance === "fleet" ? button("Recall", status(), () => recall(skill)) : "";
  return row(jobName(taskId), element("small", softwareName(pmsId)), ORIGINS[provenance], trust, action);
}

import { byId } from "../../../../../../src/pages/shared/page.ts";
import type {
  WatchtowerCommandResult,
  WatchtowerCommandVerb,
} from "../../../../../../src/shared/channels/upkeep/watchtower.ts";
import type { Area } from "../../Area.ts";
import { element, onSubmit, row, say, tarnel } from "../../parts.ts";

const COMMAND_LIFE_MS = 10 * 60_000;

let machine = "";
/** Of the last task or failure that had one. */
let lastRunId = "";

const SAMPLES: Record<WatchtowerCommandVerb, () => object> = {
  ping: () => ({}),
  show_snippet: () => ({ snippet: "ipconfig /all | clip" }),
  run_task: () => ({
    target_machine: machine,
    adapter_id: "open-dental-cua",
    task_id: "write-note",
    params: { patient: "Owen Whitford", note: "A test by Corvane support.", allowWrite: true },
    test_patient: "Owen Whitford",
    label: "proof",
  }),
  pull_bundle: () => ({ run_id: lastRunId }),
  collect_journal: () => ({ hours: 24, main_log: true }),
  teach_invite: () => ({ task_id: "write-note", pms_id: "opendental", code: "anchor_not_found", step: 2 }),
  set_engine_warmup: () => ({ enabled: "off" }),
  set_poll_hours: () => ({ hours: 1 }),
  update_now: () => ({ target: "both" }),
  repair_runtime: () => ({ target_machine: machine, force: false }),
};

/** The desk of the maker's operator, whose commands the real web app only passes on. */
export function operator(area: Area): void {
  area.section(`
    <h2>Commands, as the maker sends them</h2>
    <form id="command-form">
      <label>Verb <select id="command-verb" name="verb"></select></label>
      <button>Send the command</button>
      <label>Arguments <textarea id="command-args" name="args" spellcheck="false">{}</textarea></label>
    </form>
    <p id="command-status" role="status"></p>
    <table id="command-results" hidden>
      <thead><tr><th>Command</th><th>State</th><th>Result</th></tr></thead>
      <tbody></tbody>
    </table>`);
  const choice = byId<HTMLSelectElement>("command-verb");
  const chosen = () => choice.value as WatchtowerCommandVerb;
  choice.append(...Object.keys(SAMPLES).map((verb) => new Option(verb)));
  choice.addEventListener("change", async () => {
    machine ||= await tarnel.getWatchtowerMachineLabel();
    byId<HTMLTextAreaElement>("command-args").value = JSON.stringify(SAMPLES[chosen()](), null, 2);
  });
  onSubmit(byId("command-form"), byId("command-status"), ({ args }) => {
    say(byId("command-status"), "");
    const $id = `${chosen()}-${crypto.randomUUID().slice(0, 4)}`;
    const expires_at = new Date(Date.now() + COMMAND_LIFE_MS).toISOString();
    return tarnel.watchtowerCommand({ $id, verb: chosen(), args, expires_at });
  });
  tarnel.onWatchtowerCommandResult(showResult);
  tarnel.onCuaRunFailed(({ runId, bundleId }) => {
    if (bundleId) lastRunId = runId;
  });
}

function showResult({ commandId, state, result }: WatchtowerCommandResult): void {
  if (typeof result.run_id === "string") lastRunId = result.run_id;
  const said = element("span", state);
  said.classList.toggle("bad", state === "failed");
  const table = byId<HTMLTableElement>("command-results");
  table.tBodies[0]?.prepend(row(commandId, said, element("code", JSON.stringify(result, null, 1))));
  table.hidden = false;
}

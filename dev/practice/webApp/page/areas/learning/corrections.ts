/*
 * Shows the clinic's corrections in a table, with buttons for what can be done to each. Opening
 * the area fetches the list and rebuilds the rows; a button sends its change, says the outcome and
 * refreshes the area, so a row's state comes from the program and is never altered on the page.
 * Refusals are turned into errors on the way, which keeps a success message from being said for
 * them.
 */
import { byId } from "../../../../../../src/pages/shared/page.ts";
import type { AdjustmentRow } from "../../../../../../src/shared/channels/clinic/preferences.ts";
import type { Area } from "../../Area.ts";
import { button, element, onPress, row, say, sayingFailure, tarnel } from "../../parts.ts";

const STATES = {
  unchecked: "Not checked yet",
  checked: "Checked",
  "needs-recheck": "To be checked again",
  "auto-reverted": "Reverted",
};

/** The clinic's own versions of the core jobs, and whether a person has seen them work. */
export function corrections(area: Area): void {
  area.section(`
    <div class="bar">
      <h2>Your corrections</h2>
      <button id="refresh-corrections" type="button">Refresh</button>
    </div>
    <table id="corrections" hidden>
      <thead><tr><th>Correction</th><th>State</th><th>Runs</th><th></th></tr></thead>
      <tbody></tbody>
    </table>
    <p id="no-corrections" class="soft">None yet. Correct a run that failed, or switch a rule off and reinstate it here.</p>
    <p id="corrections-status" role="status"></p>`);
  onPress(byId("refresh-corrections"), status(), () => area.refresh());
  area.whenOpened(() =>
    sayingFailure(status(), async () => {
      const { rows } = await tarnel.adjustmentsList();
      byId<HTMLTableElement>("corrections").tBodies[0]?.replaceChildren(...rows.map((one) => correctionRow(one, area)));
      byId("corrections").hidden = rows.length === 0;
      byId("no-corrections").hidden = rows.length > 0;
    }),
  );
}

/**
 * Looked up at each use, because the element doesn't exist until corrections has added its markup.
 */
const status = () => byId("corrections-status");

function correctionRow(correction: AdjustmentRow, area: Area): HTMLTableRowElement {
  const { prefId, text, yourVersionName, state, appliedCount } = correction;
  const buttons = new DocumentFragment();
  // Entries whose id begins with "sk:" are listed without any buttons.
  for (const [label, act] of Object.entries(prefId.startsWith("sk:") ? {} : actionsFor(correction))) {
    buttons.append(
      button(label, status(), async () => {
        say(status(), await act());
        area.refresh();
      }),
    );
  }
  const name = element("div", text, element("br"), element("small", yourVersionName));
  return row(name, STATES[state], String(appliedCount), buttons);
}

/**
 * Chooses the buttons by state, as labels with the functions behind them. Each function resolves
 * to the sentence to be said, and throws if the program refuses.
 */
function actionsFor({ prefId, state, inEffect }: AdjustmentRow): Record<string, () => Promise<string>> {
  const set = (to: "revert" | "reinstate", done: string) => async () => {
    accepted(await tarnel.adjustmentsSetState({ prefId, state: to }));
    return done;
  };
  const check = async () => {
    const { armed, jobLabel } = accepted(await tarnel.adjustmentsRunCheck(prefId));
    // Armed means that the check waits for the next start of the job; otherwise the job has been
    // started already.
    return armed ? `"${jobLabel}" will try it the next time you start it.` : `"${jobLabel}" was started with it.`;
  };
  if (state === "auto-reverted") return { Reinstate: set("reinstate", "It is back on trial.") };
  // Spreading false adds nothing, so a correction in effect gets only Revert, while one not in
  // effect gets Check and Revert.
  return { ...(!inEffect && { Check: check }), Revert: set("revert", "The standard job is back.") };
}

/**
 * Narrows an answer to its successful form, so that callers can read its fields directly. A
 * refusal becomes an error that carries the reason.
 */
function accepted<Answer extends { ok: true }>(answer: Answer | { ok: false; reason: string }): Answer {
  if (!answer.ok) throw new Error(`That was refused. (${answer.reason})`);
  return answer;
}

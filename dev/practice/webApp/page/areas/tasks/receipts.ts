import { byId } from "../../../../../../src/pages/shared/page.ts";
import type { ReceiptSummary } from "../../../../../../src/shared/channels/clinic/runs.ts";
import type { Area } from "../../Area.ts";
import { button, row, say, sayingFailure, tarnel } from "../../parts.ts";

const NEWEST_SHOWN = 10;

/** What is kept of the runs. */
export function receipts(area: Area): void {
  area.section(`
    <h2>Receipts</h2>
    <table id="receipts" hidden>
      <thead><tr><th>Ended</th><th>Task</th><th>Outcome</th><th></th></tr></thead>
      <tbody></tbody>
    </table>
    <p id="receipt" role="status"></p>`);
  const refresh = () => sayingFailure(byId("receipt"), showReceipts);
  area.whenOpened(refresh);
  tarnel.onPopularTaskDelta(({ kind }) => kind === "done" && refresh());
}

async function showReceipts(): Promise<void> {
  const all = await tarnel.listReceipts();
  byId<HTMLTableElement>("receipts").tBodies[0]?.replaceChildren(...all.slice(0, NEWEST_SHOWN).map(receiptRow));
  byId("receipts").hidden = all.length === 0;
  say(byId("receipt"), all.length === 0 ? "No run has left one yet." : "");
}

function receiptRow({ id, finishedAt, taskId, terminalOutcome }: ReceiptSummary): HTMLTableRowElement {
  const steps = button("Show steps", byId("receipt"), async () => {
    const { steps = [] } = (await tarnel.getReceipt(id)) ?? {};
    const lines = steps.map(({ intent, contract_outcome }, at) => `${at + 1}. ${intent}: ${contract_outcome}`);
    say(byId("receipt"), lines.join("\n") || "This run took no steps.");
  });
  return row(new Date(finishedAt).toLocaleString(), taskId, terminalOutcome, steps);
}

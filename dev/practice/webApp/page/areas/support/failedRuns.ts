import { byId } from "../../../../../../src/pages/shared/page.ts";
import type { RunFailedNotice } from "../../../../../../src/shared/channels/upkeep/watchtower.ts";
import type { Area } from "../../Area.ts";
import { element, note, row, tarnel } from "../../parts.ts";
import { shortBundleId } from "./bundles.ts";

/** The notices of runs that failed. */
export function failedRuns(area: Area): void {
  area.section(`
    <h2>Failed runs</h2>
    <p id="no-failures" class="soft">No run has failed.</p>
    <table id="failures" hidden>
      <thead><tr><th>Task</th><th>What happened</th><th>Whose failure</th><th>Bundle</th></tr></thead>
      <tbody></tbody>
    </table>`);
  area.troubleInNextRun("The next run fails", {
    fails: { reason: "click target not located", at: "Chart module" },
    says: "[agentic] verifier failed: the Chart module didn't open",
    addsToResult: { failure: { code: "anchor_not_found", step: 2, detail: "Chart module" } },
  });
  area.troubleInNextRun("The next run loses the network", {
    fails: { reason: "the model could not be reached" },
    says: "APIConnectionError: Connection error.",
    recordingBytes: 20 * 1024 * 1024,
  });
  tarnel.onCuaRunFailed(showNotice);
}

function showNotice(notice: RunFailedNotice): void {
  const { taskId, errorCode, failure, teachable, bundleId, userRequestedTeach } = notice;
  if (notice.teachInvite) {
    note(`Corvane invites you to teach ${taskId}`);
    return;
  }
  if (userRequestedTeach) {
    note(`Somebody wants to teach ${taskId}`);
    return;
  }
  note(`Run failed: ${taskId} (see Support)`);
  const what = [errorCode, failure?.code, failure?.step && `step ${failure.step}`].filter(Boolean).join(", ");
  const bundle = element("span", bundleId ? shortBundleId(bundleId) : "none");
  bundle.title = bundleId ?? "";
  const table = byId<HTMLTableElement>("failures");
  table.tBodies[0]?.prepend(row(taskId, what, teachable ? "Can be taught" : "Corvane's", bundle));
  table.hidden = false;
  byId("no-failures").hidden = true;
}

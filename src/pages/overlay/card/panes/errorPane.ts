import { type ErrorState, withFlag } from "../../../../shared/chrome/overlayState.ts";
import { disable, make, offer, setLine, setText } from "../../../shared/dom.ts";
import { byId } from "../../../shared/page.ts";
import { tarnel, tell } from "../../../shared/tarnel.ts";
import { showPane } from "./panes.ts";

const title = byId("error-title");
const detail = byId("error-detail");
const status = byId("error-status");
const dismiss = byId<HTMLButtonElement>("dismiss");
const retry = byId<HTMLButtonElement>("retry");
const teach = byId<HTMLButtonElement>("teach");

const NO_CORRECTION =
  "I can't take a correction for this one — nothing you showed me here would be used the next time it runs.";

let canRetry = false;

export function paintError(state: ErrorState): void {
  setText(title, state.stopped ? "Stopped." : "The agent got stuck");
  const told = state.detail?.trim() || "The agent hit a problem it couldn't recover from and stopped before finishing.";
  detail.replaceChildren(...told.split(/\n+/).map((line) => make("p", "", line)));
  setLine(status, errorStatusLine(state));

  canRetry = state.canRetry === true;
  const canTeach = Boolean(failureClassOf(state) && tarnel.requestTeachWorkflow);
  const teachFirst = canTeach && state.failureClass === "teachable";
  offer(dismiss);
  offer(retry, canRetry);
  offer(teach, canTeach);
  retry.classList.toggle("primary", !teachFirst);
  teach.classList.toggle("primary", teachFirst);
  showPane("error");
}

/** Who knows of the failure and what comes of it, as far as that is sure. */
export function errorStatusLine(state: ErrorState): string {
  if (state.noFixReason === "unknown-job") {
    return withFlag(NO_CORRECTION, state.reported);
  }
  if (failureClassOf(state) === "infra") {
    return state.reported
      ? "This one's on us — it was reported automatically."
      : "This one's on us. If it keeps happening, contact Corvane support.";
  }
  if (failureClassOf(state) === "teachable" && state.reported && state.bundleFiled) {
    return "The failure details were sent to support automatically.";
  }
  return "";
}

function failureClassOf(state: ErrorState): ErrorState["failureClass"] {
  return state.failureClass === "teachable" || state.failureClass === "infra" ? state.failureClass : undefined;
}

retry.addEventListener("click", () => {
  disable([retry, dismiss]);
  showPane("running");
  tell(tarnel.retryAutomation?.());
});

dismiss.addEventListener("click", () => {
  disable([dismiss, retry, teach]);
  tell(tarnel.dismissAutomation?.());
});

teach.addEventListener("click", async () => {
  disable([teach, retry, dismiss]);
  const reply = await tarnel.requestTeachWorkflow?.().catch(() => null);
  if (reply?.ok) {
    // The correction's first question comes as the next state; without one the web app has taken the failure over.
    if (!reply.chooser) tell(tarnel.dismissAutomation?.());
    return;
  }
  setLine(status, "Couldn't open the walkthrough right now — you can retry the task or dismiss this.");
  teach.disabled = false;
  retry.disabled = !canRetry;
  dismiss.disabled = false;
});

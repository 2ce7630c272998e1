// The wizard that sets up the connection: where it stands, and what can be done from there.
import { byId } from "../../../../../../src/pages/shared/page.ts";
import type { DoctorAction, DoctorState } from "../../../../../../src/shared/channels/upkeep/doctor.ts";
import type { AdapterId } from "../../../../../../src/shared/records/writes.ts";
import type { Area } from "../../Area.ts";
import { askPractice, button, element, onPress, say, tarnel } from "../../parts.ts";

/**
 * Builds the wizard's card, whose elements show finds by id, and then keeps it in step with the
 * state that the program reports. The page holds no state of the wizard itself: buttons send
 * actions, and the next reported state redraws the card.
 */
export function wizard(area: Area): void {
  area.section(`
    <div class="bar">
      <h2>Connect the practice software</h2>
      <button id="doctor-start" type="button" class="primary">Run the wizard</button>
    </div>
    <p id="doctor-state" role="status"></p>
    <div id="doctor-advice" hidden></div>
    <div id="doctor-actions" class="bar" hidden></div>`);
  area.trouble("Break the engine", async () => {
    await askPractice("/practice/engine-broken", true);
    // Patients that are still remembered would pass the smoke test.
    await tarnel.clearAdapterCache("open-dental-cua");
    return "The agent is blind to Open Dental's controls now. Run the wizard, dismiss the failed walk, and ask the advisor to fix it.";
  });
  area.trouble("Make it whole again", async () => {
    await askPractice("/practice/engine-broken", false);
    return "The engine needs no fix any more.";
  });

  onPress(byId("doctor-start"), byId("doctor-state"), tarnel.doctorStart);
  // Subscribes before asking for the present state, so that a change in between is still heard. No
  // state at all counts as idle.
  tarnel.onDoctorState(show);
  void tarnel.doctorGetState().then((state) => show(state ?? { kind: "idle" }));
}

/**
 * Also used for the steps in the history of sessions, so each text has to make sense both live and
 * afterwards.
 */
export function inWords(state: DoctorState): string {
  switch (state.kind) {
    case "idle":
      return "The wizard is not running.";
    case "detecting": {
      // Without probes the search is still going on. With probes of which none detected anything,
      // the joined text is empty and "None found" takes its place; two hits give their evidence
      // separated by a comma.
      const found = state.probes.filter(({ detected }) => detected).map(({ evidence }) => evidence);
      return state.probes.length === 0 ? "Looking for the practice software…" : found.join(", ") || "None found";
    }
    case "identifying":
      return "Several are open. Which one is the clinic's?";
    case "connecting":
      // The headline of the test replaces the waiting text as soon as there is a result.
      return state.testResult?.headline ?? `Testing the connection to ${state.displayName}…`;
    case "smokeTesting":
      return state.result?.headline ?? `Searching a patient in ${state.displayName}…`;
    case "escalated":
      return state.headline;
    case "success":
      return state.summary;
  }
}

/**
 * Redraws the whole card from one state, so nothing of the state before lingers: advice appears
 * only for an escalation, and buttons only where actionsIn offers some.
 */
function show(state: DoctorState): void {
  const status = byId("doctor-state");
  say(status, inWords(state), state.kind === "escalated");
  fill(
    "doctor-advice",
    state.kind === "escalated"
      ? [element("p", state.detail), element("ol", ...state.nextSteps.map((step) => element("li", step)))]
      : [],
  );
  fill(
    "doctor-actions",
    actionsIn(state).map(([label, action]) => button(label, status, () => tarnel.doctorAction(action))),
  );
}

/**
 * Gives the moves that make sense from a state. A running step can be cancelled, and an escalation
 * offers detection anew.
 */
function actionsIn(state: DoctorState): [label: string, DoctorAction][] {
  const cancel: [string, DoctorAction] = ["Cancel", { kind: "cancel" }];
  const detect: [string, DoctorAction] = ["Re-run detection", { kind: "start" }];
  switch (state.kind) {
    case "detecting":
    case "connecting":
      return [cancel];
    case "identifying": {
      const picks = state.candidates.map(({ adapterId, displayName }): [string, DoctorAction] => [
        displayName,
        { kind: "pickAdapter", adapterId: adapterId as AdapterId },
      ]);
      return [...picks, cancel];
    }
    case "smokeTesting":
      return [["Skip the smoke test", { kind: "skipSmokeTest" }], cancel];
    case "escalated":
      // The retry matches the step at which the wizard gave up; after another step, only detection
      // is offered.
      if (state.lastStep === "connecting") return [["Retry the connection", { kind: "retryConnection" }], detect];
      if (state.lastStep === "smokeTesting") return [["Retry the smoke test", { kind: "retrySmokeTest" }], detect];
      return [detect];
    // Idle and success need no buttons here, as the one that starts the wizard always stands
    // above.
    default:
      return [];
  }
}

/**
 * An empty list hides the element as well as clearing it, so no blank bar or box is left.
 */
function fill(id: string, content: HTMLElement[]): void {
  byId(id).replaceChildren(...content);
  byId(id).hidden = content.length === 0;
}

import { randomInt } from "node:crypto";
import type { AdapterTarget, DoctorAction, DoctorState } from "../../../../shared/channels/upkeep/doctor.ts";
import { probeAdapterSmokeTest } from "../../../adapters/connection/smokeTest.ts";
import { adapterRegistry } from "../../../adapters/registry.ts";
import { probeUnsupportedPmsHints } from "../../../adapters/unsupportedPms.ts";
import { despite } from "../../../base/despite.ts";
import { connectionFailed, type Escalation, nothingDetected, smokeTestFailed } from "./escalations.ts";
import { probeAdapters, testConnection } from "./probes.ts";
import { persistSession } from "./sessions.ts";

/** Why the wizard gave up, and on which practice software when it had got as far as one. */
export type FailureContext = Omit<Escalation, "kind"> & Partial<AdapterTarget>;

export interface WizardListeners {
  onState(state: DoctorState): void;
  /** Hears of an escalation before anybody is shown it. */
  onEscalation(context: FailureContext): void;
}

/** Enters a state and answers true, unless a later action has superseded the work that came to it. */
type Enter = (next: DoctorState) => boolean;

/** The wizard: finds the practice software, tests the connection, and searches a patient. */
export class IntegrationOrchestrator {
  readonly #listeners: WizardListeners;
  #state: DoctorState = { kind: "idle" };
  #session = newSession();
  #lastAdapter: AdapterTarget | null = null;
  #actionsTaken = 0;

  constructor(listeners: WizardListeners) {
    this.#listeners = listeners;
  }

  getState(): DoctorState {
    return this.#state;
  }

  getSessionId(): string {
    return this.#session.sessionId;
  }

  getLastAdapter(): AdapterTarget | null {
    return this.#lastAdapter;
  }

  /** Ends when the work that the action began has. False when the present state ignores the action. */
  async dispatch(action: DoctorAction): Promise<boolean> {
    const work = this.#workFor(action);
    if (!work) return false;
    this.#actionsTaken += 1;
    const mine = this.#actionsTaken;
    await work((next) => {
      if (mine !== this.#actionsTaken) return false;
      this.#transition(next);
      return true;
    });
    return true;
  }

  #workFor(action: DoctorAction): ((enter: Enter) => unknown) | undefined {
    const state = this.#state;
    const phase = state.kind === "escalated" ? state.lastStep : state.kind;
    const target = this.#lastAdapter;
    switch (action.kind) {
      case "start":
        return (enter) => this.#runDetection(enter);
      case "pickAdapter": {
        const candidates = state.kind === "identifying" ? state.candidates : [];
        const picked = candidates.find(({ adapterId }) => adapterId === action.adapterId);
        return picked && ((enter) => this.#runConnection(picked, enter));
      }
      case "retryConnection":
        return target && phase === "connecting" ? (enter) => this.#runConnection(target, enter) : undefined;
      case "retrySmokeTest":
        return target && phase === "smokeTesting" ? (enter) => this.#runSmokeTest(target, enter) : undefined;
      case "skipSmokeTest":
        if (!target || state.kind !== "smokeTesting") return undefined;
        return (enter) => enter(success(target, "connection verified (smoke test skipped)."));
      case "cancel": {
        // A session that has ended is not made a cancelled one in the history.
        const hasEnded = state.kind === "success" || state.kind === "escalated" || state.kind === "idle";
        return (enter) => (hasEnded ? this.#publish({ kind: "idle" }) : enter({ kind: "idle" }));
      }
    }
  }

  async #runDetection(enter: Enter): Promise<void> {
    this.#session = newSession();
    this.#lastAdapter = null;
    enter({ kind: "detecting", probes: [] });
    const probes = await probeAdapters();
    if (!enter({ kind: "detecting", probes })) return;

    const candidates = probes.flatMap(({ adapterId, displayName, detected }) =>
      detected ? [{ adapterId, displayName }] : [],
    );
    const [first, second] = candidates;
    if (second) enter({ kind: "identifying", candidates });
    else if (first) await this.#runConnection(first, enter);
    else enter(nothingDetected((await probeUnsupportedPmsHints()).map(({ label }) => label)));
  }

  async #runConnection(target: AdapterTarget, enter: Enter): Promise<void> {
    this.#lastAdapter = target;
    enter({ kind: "connecting", ...target });
    const testResult = await testConnection(target.adapterId);
    if (!enter({ kind: "connecting", ...target, testResult })) return;
    if (testResult.ok) await this.#runSmokeTest(target, enter);
    else enter(connectionFailed(testResult));
  }

  async #runSmokeTest(target: AdapterTarget, enter: Enter): Promise<void> {
    enter({ kind: "smokeTesting", ...target });
    const result = await probeAdapterSmokeTest(adapterRegistry.get(target.adapterId));
    if (!enter({ kind: "smokeTesting", ...target, result })) return;
    if (!result.ok) enter(smokeTestFailed(result));
    else if (result.recordCount) enter(success(target, `connected — read ${result.recordCount} patient record(s).`));
    else enter(success(target, "connected. Ready to import."));
  }

  #transition(next: DoctorState): void {
    this.#publish(next);
    this.#session.transitions.push(next);
    persistSession({ ...this.#session, finishedAt: new Date().toISOString(), finalState: next, auditDir: null });
  }

  #publish(next: DoctorState): void {
    this.#state = next;
    if (next.kind === "escalated") {
      const { kind: _, ...failure } = next;
      despite("Doctor", "failed to prime advisor", () =>
        this.#listeners.onEscalation({ ...failure, ...this.#lastAdapter }),
      );
    }
    despite("Doctor", "onState sink threw", () => this.#listeners.onState(next));
  }
}

function newSession() {
  const now = new Date();
  const random = randomInt(36 ** 4).toString(36);
  const sessionId = `${now.getTime().toString(36)}-${random.padStart(4, "0")}`;
  return { sessionId, startedAt: now.toISOString(), transitions: [] as DoctorState[] };
}

function success(target: AdapterTarget, words: string): DoctorState {
  return { kind: "success", ...target, summary: `${target.displayName} ${words}` };
}

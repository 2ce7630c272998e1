// The one wizard that pages and the advisor talk to.

import type { AdapterTarget, DoctorAction, DoctorState } from "../../../../shared/channels/upkeep/doctor.ts";
import { oneAtATime } from "../../../base/time/oneAtATime.ts";
import type { IntegrationOrchestrator, WizardListeners } from "./IntegrationOrchestrator.ts";

let active: IntegrationOrchestrator | null = null;
/** A start waits for the wizard's code to load. A cancel or a second start that overtook it would leave it running. */
const inTurn = oneAtATime();

/** Opens a new wizard and sets it going, without waiting for what it finds. */
export function startIntegrationDoctor(listeners: WizardListeners): Promise<void> {
  return inTurn(async () => {
    const wizard = await openIntegrationDoctor(listeners);
    void wizard.dispatch({ kind: "start" });
  });
}

/** Cancels the one before it. */
export async function openIntegrationDoctor(listeners: WizardListeners): Promise<IntegrationOrchestrator> {
  const { IntegrationOrchestrator } = await import("./IntegrationOrchestrator.ts");
  void active?.dispatch({ kind: "cancel" });
  active = new IntegrationOrchestrator(listeners);
  return active;
}

/** Whether anything came of it. */
export async function dispatchDoctorAction(action: DoctorAction): Promise<boolean> {
  // Only its beginning takes a turn: a cancel doesn't wait for the step that it interrupts.
  const { work } = await inTurn(async () => ({ work: active?.dispatch(action) }));
  return work ?? false;
}

export function getCurrentDoctorState(): DoctorState | null {
  return active?.getState() ?? null;
}

export function getLastDoctorAdapter(): AdapterTarget | null {
  return active?.getLastAdapter() ?? null;
}

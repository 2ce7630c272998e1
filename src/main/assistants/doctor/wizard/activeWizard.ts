// The one wizard that pages and the advisor talk to.
import type { AdapterTarget, DoctorAction, DoctorState } from "../../../../shared/channels/clinic/assistants.ts";
import type { IntegrationOrchestrator, WizardListeners } from "./IntegrationOrchestrator.ts";

let active: IntegrationOrchestrator | null = null;

/** Cancels the one before it. */
export async function openIntegrationDoctor(listeners: WizardListeners): Promise<IntegrationOrchestrator> {
  const { IntegrationOrchestrator } = await import("./IntegrationOrchestrator.ts");
  void active?.dispatch({ kind: "cancel" });
  active = new IntegrationOrchestrator(listeners);
  return active;
}

/** Whether anything came of it. */
export async function dispatchDoctorAction(action: DoctorAction): Promise<boolean> {
  return active?.dispatch(action) ?? false;
}

export function getCurrentDoctorState(): DoctorState | null {
  return active?.getState() ?? null;
}

export function getLastDoctorAdapter(): AdapterTarget | null {
  return active?.getLastAdapter() ?? null;
}

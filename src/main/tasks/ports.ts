import type { DemoStartResult } from "../../shared/channels/clinic/learning.ts";
import { port } from "../base/port.ts";

/** The adapter that works this practice software on screen; null when this computer has none. */
export const resolveAdapterIdForPms = port<[pmsId: string], string | null>(() => null);

interface DemoRequest {
  adapterId: string;
  task: { kind: "catalog"; taskId: string; displayName: string };
  /** Where the run that is to be put right stopped. */
  repair?: { step: number; code?: string };
}

/** Starts to record a person who shows how a job is done. The recorder paints the overlay from then on. */
export const startDemo = port<[request: DemoRequest], Promise<DemoStartResult>>(async () => ({
  ok: false,
  error: "this program has no recorder",
}));

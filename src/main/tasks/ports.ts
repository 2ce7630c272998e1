import { port } from "../base/port.ts";

/** The adapter that works this practice software on screen; null when this computer has none. */
export const resolveAdapterIdForPms = port<[pmsId: string], string | null>(() => null);

interface DemoRequest {
  adapterId: string;
  task: { kind: "catalog"; taskId: string; displayName: string };
  /** Where the run that is to be put right stopped. */
  repair?: { step: number; code?: string };
}

export type DemoStart =
  | { ok: true; demoId: string }
  /** `badMoment`: nothing is amiss, and `error` tells the person what stands in the way just now. */
  | { ok: false; error?: string; consentRequired?: boolean; badMoment?: boolean };

/** Starts to record a person who shows how a job is done. The recorder paints the overlay from then on. */
export const startDemo = port<[request: DemoRequest], Promise<DemoStart>>(async () => ({
  ok: false,
  error: "this program has no recorder",
}));

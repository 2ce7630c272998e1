/** An override outlasts the program. So the way back is on disk while one is tried, for a start after a kill or a quit. */

import { z } from "zod";
import { discardFiles, userDataPath } from "../../base/files/folders.ts";
import { jsonFile } from "../../base/files/jsonFile.ts";

const TrialSchema = z.object({
  pmsId: z.string(),
  patch: z.record(z.string(), z.string()),
  /** The clinic's own override; null when it had none. */
  before: z.record(z.string(), z.unknown()).nullable(),
});
export type Trial = z.infer<typeof TrialSchema>;

const path = () => userDataPath("fleet", "override-on-trial.json");
const file = jsonFile<Trial | null>(path, { schema: TrialSchema, fallback: () => null });

export function readTrial(): Trial | null {
  return file.read();
}

export function noteTrial(trial: Trial): void {
  file.update(() => trial);
}

export function forgetTrial(): void {
  discardFiles(path());
}

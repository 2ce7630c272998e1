// The engine's reasoning, one file a step, as the Doctor reads it.
import { mkdirSync, writeFileSync } from "node:fs";
import { join } from "node:path";

/** Names the practice's own home folder. An engine that is started without it may live in a developer's, and leaves nothing. */
export const PRACTICE_HOME_VARIABLE = "PRACTICE_HOME";

const run = `run-${Date.now()}-${process.pid}`;
let step = 0;

export function auditStep(reasoning: string): void {
  const home = process.env[PRACTICE_HOME_VARIABLE];
  if (!home) return;
  const folder = join(home, ".corvane-cua", "audit", "agentic", run);
  step += 1;
  mkdirSync(folder, { recursive: true });
  writeFileSync(join(folder, `step_${step}.json`), JSON.stringify({ step, reasoning }));
}

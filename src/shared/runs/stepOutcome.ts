export const STEP_OUTCOMES = ["ok", "failed", "skipped", "held"] as const;
export type StepOutcome = (typeof STEP_OUTCOMES)[number];

const STANDARD_PHRASES: [start: string, outcome: StepOutcome][] = [
  ["executed", "ok"],
  ["answered", "ok"],
  ["failed", "failed"],
  ["ended by a cap", "failed"],
  ["rejected by the sandbox", "failed"],
  ["envelope required", "failed"],
  ["skipped", "skipped"],
  ["no answer", "skipped"],
  ["refused", "held"],
];

/**
 * How a step ended, read from the engine's closing words. The words themselves come back only when they say more than
 * the engine's standard phrases do.
 */
export function stepOutcomeForChat(summary: string): { outcome: StepOutcome; summary?: string } {
  const words = summary.trim();
  const said = words.toLowerCase();
  if (!said) return { outcome: "ok" };
  const standard = STANDARD_PHRASES.find(([start]) => said.startsWith(start));
  if (!standard) return { outcome: "ok", summary: words };
  const unproven = said.startsWith("executed") && said.includes("verification failed");
  return { outcome: unproven ? "failed" : standard[1] };
}

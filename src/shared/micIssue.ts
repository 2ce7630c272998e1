/**
 * Lists the ways a microphone can yield no speech and gives each a short text to show.
 */
export const MIC_ISSUES = ["no-input", "noise", "no-speech"] as const;
export type MicIssueKind = (typeof MIC_ISSUES)[number];

export function micIssueWords(issue: MicIssueKind): string {
  if (issue === "no-input") return "No sound coming in";
  if (issue === "noise") return "Only noise is coming in";
  return "Sound, but no speech heard";
}

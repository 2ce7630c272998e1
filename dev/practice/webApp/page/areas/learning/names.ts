// What the cards of this area call a practice software and a job.

export const SOFTWARE: Record<string, string> = {
  opendental: "Open Dental",
  dentrix: "Dentrix",
  eaglesoft: "Eaglesoft",
};

export function softwareName(pmsId: string): string {
  return SOFTWARE[pmsId] ?? pmsId;
}

/** Two jobs share one label, so they go by their ids. */
export function jobName(plannerTaskId: string): string {
  return plannerTaskId.replaceAll("_", " ").replace(/^./, (first) => first.toUpperCase());
}

import { appendJournalIndexRow, type JournalIndexOptions } from "../journal/journalIndex.ts";
import { buildWatchtowerIncident, type WatchtowerIncident, type WatchtowerIncidentInput } from "./incident.ts";

/** Notes the incident in the journal, always, and tells the web app when the clinic allows it. */
export function reportWatchtowerIncident(
  input: WatchtowerIncidentInput,
  options?: JournalIndexOptions,
): WatchtowerIncident {
  const incident = buildWatchtowerIncident(input);
  appendJournalIndexRow(
    {
      kind: "incident",
      id: incident.id,
      ts: incident.ts,
      source: incident.source,
      errorCode: incident.error_code,
      task: incident.task_id ?? null,
      pmsId: incident.pms_id ?? null,
      lane: incident.lane ?? null,
      runId: incident.run_id ?? null,
      bundleId: incident.bundle_id ?? null,
      durationMs: incident.duration_ms ?? null,
    },
    options,
  );
  return incident;
}

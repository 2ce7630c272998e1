import { IPC } from "../../../shared/channels/index.ts";
import type { WatchtowerIncident } from "../../../shared/channels/upkeep/watchtower.ts";
import { getSettings } from "../../base/settings.ts";
import { broadcast } from "../../webApp/broadcast.ts";
import { watchtowerTelemetryEnabled } from "../consentGates.ts";
import { appendJournalIndexRow, type JournalIndexOptions } from "../journal/journalIndex.ts";
import { buildWatchtowerIncident, type WatchtowerIncidentInput } from "./incident.ts";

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
  broadcastWatchtowerIncident(incident);
  return incident;
}

export function broadcastWatchtowerIncident(incident: WatchtowerIncident): void {
  if (!watchtowerTelemetryEnabled(getSettings()) || toldLately(incident)) return;
  try {
    broadcast(IPC.EVENT_WATCHTOWER_INCIDENT, incident);
  } catch {
    // The journal has it.
  }
}

const REPEAT_MS = 60_000;
const lastTold = new Map<string, number>();

/** Whether the same thing was told within a minute: an error in a timer comes again with every tick. */
function toldLately(incident: WatchtowerIncident): boolean {
  const { id, day, ts, duration_ms, ...what } = incident;
  const now = performance.now();
  for (const [told, at] of lastTold) if (now - at >= REPEAT_MS) lastTold.delete(told);
  const key = JSON.stringify(what);
  if (lastTold.has(key)) return true;
  lastTold.set(key, now);
  return false;
}

import { z } from "zod";
import type { NotePayload, OdontogramPayload, OdontogramPushResult } from "../../../shared/records/writes.ts";
import { userDataPath } from "../../base/files/folders.ts";
import { jsonFile } from "../../base/files/jsonFile.ts";
import { log, messageOf } from "../../base/log.ts";
import { sha256 } from "../../base/texts/sha256.ts";
import { hasCredentials, isDirectDbReady } from "./directDb.ts";

const WRITE_ON_SCREEN =
  "Direct-database clinical writes are disabled — this write must go through the on-screen agent (the write-note / chart-write task).";

const PUSH_AGAIN =
  "Tarnel can't reach the practice's database now, and this visit may stand there already. Push it again in a minute; if that doesn't help, check the connection in Tarnel's settings.";

/**
 * Lets a visit's note or chart into the practice's database, or answers why not and which lane it is to take. What was sent
 * there once stays in that lane: typed on screen as well, it would stand there twice.
 */
export async function admitVisit(
  patientId: string,
  visit: NotePayload | OdontogramPayload,
): Promise<{ lane: OdontogramPushResult["lane"]; error: string } | null> {
  const kind = "data" in visit ? "chart" : (visit.lane ?? "note");
  const id = sha256(JSON.stringify([patientId, visit.source.sessionId || visit.encounterDate, kind])).slice(0, 16);
  if (await isDirectDbReady()) {
    if (!("previewOnly" in visit && visit.previewOnly)) noteSent(id);
    return null;
  }
  return hasCredentials() && sentVisits.read().includes(id)
    ? { lane: "direct-db", error: PUSH_AGAIN }
    : { lane: "cua", error: WRITE_ON_SCREEN };
}

/** A few months of a busy workstation. */
const VISITS_KEPT = 2000;

/** On disk, since the database is away most often when all computers start in the morning. */
const sentVisits = jsonFile(() => userDataPath("sent-visits.json"), {
  schema: z.array(z.string()),
  fallback: () => [],
  compact: true,
});

/** Before it is sent, since a push may get no answer. */
function noteSent(id: string): void {
  if (sentVisits.read().includes(id)) return;
  try {
    sentVisits.update((sent) => [...sent, id].slice(-VISITS_KEPT));
  } catch (error) {
    log("direct-db", `a visit's way could not be kept: ${messageOf(error)}`);
  }
}

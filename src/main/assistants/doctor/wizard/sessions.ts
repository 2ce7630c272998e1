// The wizard's history: one file a session, of which the newest are kept.
import { readFile } from "node:fs/promises";
import { basename, join } from "node:path";
import type { DoctorSessionRecord, DoctorSessionRow, DoctorState } from "../../../../shared/channels/upkeep/doctor.ts";
import { parseJsonObject } from "../../../../shared/json.ts";
import { discardFiles, userDataPath } from "../../../base/files/folders.ts";
import { writeWhole } from "../../../base/files/wholeFile.ts";
import { log, messageOf } from "../../../base/log.ts";
import { compareTexts } from "../../../base/texts/compareTexts.ts";
import { newestFirst } from "../newestFirst.ts";

const SESSIONS_KEPT = 50;

const INTERRUPTED = new Map<DoctorState["kind"], string>([
  ["idle", "Cancelled before completing"],
  ["detecting", "Detecting — interrupted"],
  ["identifying", "Picking adapter — interrupted"],
  ["connecting", "Testing connection — interrupted"],
  ["smokeTesting", "Smoke test — interrupted"],
]);

const folder = () => userDataPath("doctor-sessions");
const sessionFiles = () => newestFirst(folder(), "*.json");

/** Never throws. */
export function persistSession(record: DoctorSessionRecord): void {
  try {
    writeWhole(join(folder(), `${record.sessionId}.json`), JSON.stringify(record, null, 2));
    discardFiles(...sessionFiles().slice(SESSIONS_KEPT));
  } catch (error) {
    log("Doctor", `persistSession failed: ${messageOf(error)}`);
  }
}

/** The one that ended last comes first. */
export async function listSessions(): Promise<DoctorSessionRow[]> {
  const records = await Promise.all(sessionFiles().map((file) => loadSession(basename(file, ".json"))));
  return records
    .flatMap((record) => (record && rowOf(record)) ?? [])
    .sort((a, b) => compareTexts(b.finishedAt, a.finishedAt))
    .slice(0, SESSIONS_KEPT);
}

/** As it was stored. */
export async function loadSession(sessionId: string): Promise<DoctorSessionRecord | null> {
  if (!/^[\w-]+$/.test(sessionId)) return null;
  const text = await readFile(join(folder(), `${sessionId}.json`), "utf8").catch(() => "");
  return parseJsonObject(text) as DoctorSessionRecord | null;
}

/** Null for a file that holds anything but a session. */
function rowOf({ sessionId, startedAt, finishedAt, finalState }: DoctorSessionRecord): DoctorSessionRow | null {
  const summary = finalState && summaryOf(finalState);
  if ([sessionId, startedAt, finishedAt, summary].some((field) => typeof field !== "string")) return null;
  return { sessionId, startedAt, finishedAt, finalKind: finalState.kind, summary: String(summary) };
}

function summaryOf(state: DoctorState): string | undefined {
  if (state.kind === "success") return state.summary;
  if (state.kind === "escalated") return `${state.headline} (during ${state.lastStep})`;
  return INTERRUPTED.get(state.kind);
}

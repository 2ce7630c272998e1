// A demo's folder. It is the engine's, which also says where it lies, so nothing in it is touched without the guard.
import { existsSync, lstatSync, readdirSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { basename, dirname, isAbsolute, join, normalize } from "node:path";
import { numberIn, parseJsonObject, textOr } from "../../../shared/json.ts";
import { log, messageOf } from "../../base/log.ts";
import { resolveCuaDataHome } from "../../engine/home/dataHome.ts";
import type { Fields } from "../engineValues.ts";

const DEMO_ID_RE = /^[A-Za-z0-9][A-Za-z0-9._-]{0,79}$/;
const SESSIONS_FOLDER = "demo_sessions";
const AUDIO_BASENAME = "narration.webm";

export interface DemoSessionDescriptor {
  demoId: string;
  sessionDir: string;
}

export function validateDemoStartJson({ ok, demo_id, session_dir }: Fields): DemoSessionDescriptor | null {
  if (ok !== true || typeof demo_id !== "string" || typeof session_dir !== "string") return null;
  return isDeletableDemoSessionDir(session_dir, demo_id)
    ? { demoId: demo_id, sessionDir: normalize(session_dir) }
    : null;
}

export function isDeletableDemoSessionDir(dir: string, demoId: string): boolean {
  if (!DEMO_ID_RE.test(demoId) || !isAbsolute(dir)) return false;
  const folder = normalize(dir);
  return basename(folder) === demoId && basename(dirname(folder)) === SESSIONS_FOLDER;
}

/** Whether it is gone afterwards. */
export function removeSessionDir({ sessionDir, demoId }: DemoSessionDescriptor): boolean {
  if (!isDeletableDemoSessionDir(sessionDir, demoId)) return false;
  try {
    remove(sessionDir);
    return true;
  } catch (error) {
    log("teach-demo", `the session folder could not be deleted: ${messageOf(error)}`);
    return false;
  }
}

export function readSessionManifest(sessionDir: string): { startedAtMs: number | null; eventCount: number | null } {
  try {
    const { started_at_iso, event_count } =
      parseJsonObject(readFileSync(join(sessionDir, "session.json"), "utf8")) ?? {};
    return { startedAtMs: numberIn(Date.parse(textOr(started_at_iso, ""))), eventCount: numberIn(event_count) };
  } catch {
    return { startedAtMs: null, eventCount: null };
  }
}

/** Under its own name at once: a draft that a crash left would be a voice that nobody looks for. */
export function stageAudio(sessionDir: string, audio: Uint8Array): void {
  writeFileSync(join(sessionDir, AUDIO_BASENAME), audio, { mode: 0o600 });
}

/** Whether there was any. Throws unless it is known to be gone. */
export function deleteAudio(sessionDir: string): boolean {
  return remove(join(sessionDir, AUDIO_BASENAME));
}

/** Deletes the audio that a killed program left. Answers how many session folders there are. */
export function purgeOrphanedAudio(): number {
  const sessions = sessionFolders();
  let purged = 0;
  for (const folder of sessions) {
    try {
      if (deleteAudio(folder)) purged += 1;
    } catch (error) {
      log("teach-demo", `startup audio purge FAILED for one session: ${messageOf(error)}`);
    }
  }
  if (purged > 0) log("teach-demo", `startup: purged ${purged} orphaned narration audio file(s)`);
  return sessions.length;
}

function sessionFolders(): string[] {
  const root = join(resolveCuaDataHome(), SESSIONS_FOLDER);
  try {
    const entries = existsSync(root) ? readdirSync(root, { withFileTypes: true }) : [];
    return entries.filter((entry) => entry.isDirectory()).map(({ name }) => join(root, name));
  } catch (error) {
    log("teach-demo", `startup audio purge skipped: ${messageOf(error)}`);
    return [];
  }
}

/** On Windows a virus scanner may hold a new file for a moment. */
function remove(path: string): boolean {
  const isThere = () => lstatSync(path, { throwIfNoEntry: false }) !== undefined;
  if (!isThere()) return false;
  rmSync(path, { recursive: true, force: true, maxRetries: 3 });
  if (isThere()) throw new Error(`${basename(path)} is still there`);
  return true;
}

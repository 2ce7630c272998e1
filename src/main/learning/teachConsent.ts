// The teaching switch, mirrored into a file that the engine's demo recorder heeds.
import { readFileSync } from "node:fs";
import { join } from "node:path";
import { z } from "zod";
import { parseJson } from "../../shared/json.ts";
import type { Settings } from "../../shared/settings.ts";
import { writeWhole } from "../base/files/wholeFile.ts";
import { log, messageOf } from "../base/log.ts";
import { getSettings, settingsCanBeRead } from "../base/settings.ts";
import { resolveCuaDataHome } from "../engine/home/dataHome.ts";
import { TOS_CONSENT_VERSION, teachEnabled } from "../watchtower/consentGates.ts";

const TEACH_CONSENT_BASENAME = "teach-consent.json";
const TEACH_CONSENT_VERSION = 1;

const recordSchema = z.object({
  version: z.literal(TEACH_CONSENT_VERSION),
  enabled: z.boolean(),
  granted_by: z.string().trim().min(1),
  /** When either of the two above last changed. */
  granted_at: z.string().trim().min(1),
});
type TeachConsentRecord = z.infer<typeof recordSchema>;

/** Never throws: the next save of the settings, or the next launch, tries again. */
export function syncTeachConsentWithSettings(): void {
  try {
    if (!settingsCanBeRead()) {
      log("teach-consent", `no settings loaded — leaving ${TEACH_CONSENT_BASENAME} untouched`);
      return;
    }
    const { record, changed } = syncTeachConsentFile(getSettings());
    if (changed) log("teach-consent", `mirrored teach.enabled=${record.enabled} to ${TEACH_CONSENT_BASENAME}`);
  } catch (error) {
    log("teach-consent", `mirror write failed (will retry on next settings change / launch): ${messageOf(error)}`);
  }
}

function syncTeachConsentFile(settings: Settings): { record: TeachConsentRecord; changed: boolean } {
  const file = join(resolveCuaDataHome(), TEACH_CONSENT_BASENAME);
  const previous = readTeachConsentRecord(file);
  const record = buildTeachConsentRecord(settings, previous);
  const changed = record !== previous;
  if (changed) writeWhole(file, JSON.stringify(record, null, 2));
  return { record, changed };
}

/** The previous record itself, while that still says the same. */
function buildTeachConsentRecord(settings: Settings, previous: TeachConsentRecord | null): TeachConsentRecord {
  const enabled = teachEnabled(settings);
  if (previous?.enabled === enabled && previous.granted_by === TOS_CONSENT_VERSION) return previous;
  const granted = { granted_by: TOS_CONSENT_VERSION, granted_at: new Date().toISOString() };
  return { version: TEACH_CONSENT_VERSION, enabled, ...granted };
}

function readTeachConsentRecord(file: string): TeachConsentRecord | null {
  try {
    return recordSchema.parse(parseJson(readFileSync(file, "utf8")));
  } catch {
    return null;
  }
}

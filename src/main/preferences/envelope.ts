/** The file that holds one clinic's rules. The engine reads it too, from its own process. */

import { rmSync } from "node:fs";
import { join } from "node:path";
import type { AgentPreference } from "../../shared/channels/clinic/preferences.ts";
import { isJsonObject, textOr } from "../../shared/json.ts";
import { jsonFile } from "../base/files/jsonFile.ts";
import { log, messageOf } from "../base/log.ts";
import { resolveCuaDataHome } from "../engine/home/dataHome.ts";
import { parseRule } from "./rule.ts";

const ENVELOPE_SCHEMA = "agent-preferences/v1";

export interface PrefEnvelope {
  schema: typeof ENVELOPE_SCHEMA;
  clinic_id: string | null;
  preferences: AgentPreference[];
  /** The rules that were changed here, and that the web app's server has not yet confirmed. */
  dirty: string[];
  synced_at: string | null;
}

export interface EnvelopeEdit {
  envelope: PrefEnvelope;
  /** False when the file stays as it was. */
  write(next: PrefEnvelope): boolean;
}

class NoEnvelope extends Error {}

const file = jsonFile(preferencesPath, {
  schema: { parse: parseEnvelope },
  fallback(unusable) {
    if (unusable) {
      const why = unusable instanceof NoEnvelope ? unusable.message : `unreadable store (${messageOf(unusable)})`;
      log("prefs", `${why} — reading as empty`);
    }
    return emptyEnvelope(null);
  },
  lastLineFeed: false,
});

export function preferencesPath(): string {
  return join(resolveCuaDataHome(), "agent-preferences.json");
}

export function readEnvelope(): PrefEnvelope {
  return file.read();
}

/** Null while the file is there but can't be read: it may hold rules, so nothing may take its place. */
export function editEnvelope(): EnvelopeEdit | null {
  try {
    const { stored, save } = file.edit();
    return { envelope: stored, write: (next) => written(() => save(next)) };
  } catch {
    return null;
  }
}

export function emptyEnvelope(clinicId: string | null): PrefEnvelope {
  return { schema: ENVELOPE_SCHEMA, clinic_id: clinicId, preferences: [], dirty: [], synced_at: null };
}

/** For rules that must go though nothing can be written; false where somebody holds the file open. */
export function deleteEnvelope(): boolean {
  return written(() => rmSync(preferencesPath(), { force: true }));
}

function written(write: () => void): boolean {
  try {
    write();
    return true;
  } catch (error) {
    const step = (error as NodeJS.ErrnoException).syscall === "rename" ? "rename" : "write";
    log("prefs", `${step} failed: ${messageOf(error)}`);
    return false;
  }
}

function parseEnvelope(value: unknown): PrefEnvelope {
  if (!isJsonObject(value)) throw new NoEnvelope("store is not an object");
  if (value.schema !== ENVELOPE_SCHEMA) throw new NoEnvelope(`store declares schema ${JSON.stringify(value.schema)}`);
  const found = listIn(value.preferences);
  const preferences = found.flatMap((rule) => parseRule(rule) ?? []);
  if (preferences.length < found.length) log("prefs", `${found.length - preferences.length} malformed rule(s) ignored`);
  return {
    schema: ENVELOPE_SCHEMA,
    clinic_id: textOr(value.clinic_id, "") || null,
    preferences,
    dirty: [...new Set(listIn(value.dirty).filter((id) => typeof id === "string"))],
    synced_at: textOr(value.synced_at, null),
  };
}

function listIn(value: unknown): unknown[] {
  return Array.isArray(value) ? value : [];
}

/** A workstation holds one clinic's rules at a time; when it changes hands, they go. */

import type { AgentPreference } from "../../shared/channels/clinic/preferences.ts";
import { despite } from "../base/despite.ts";
import { log } from "../base/log.ts";
import { port } from "../base/port.ts";
import { getSettings, saveSettings } from "../base/settings.ts";
import { deleteEnvelope, type EnvelopeEdit, editEnvelope, emptyEnvelope, readEnvelope } from "./envelope.ts";
import { clearApplied } from "./ledgers/applied.ts";

/** Has the next pull of rules from the web app begin at the beginning. */
export const rewindPrefPullCursor = port<[], void>(() => {});

/** The clinic that has this workstation now, while another's rules could not be removed. Undefined until it is asked for. */
let awaited: string | null | undefined;

interface Purge {
  changed: boolean;
  removed: number;
  /** Whose rules the file now holds. */
  clinicId: string | null;
  /** The file could not be read or written; the next call tries again. */
  failed?: true;
}

/** Without a clinic it only makes up for a purge that has failed. */
export function purgeIfClinicChanged(given: string | null = null): Purge {
  const clinicId = normalClinicId(given) ?? awaitedClinic();
  const edit = editEnvelope();
  const unchanged = { changed: false, removed: 0, clinicId: edit?.envelope.clinic_id ?? null };
  if (!clinicId || clinicId === unchanged.clinicId) {
    awaitClinic(null);
    return unchanged;
  }
  if (edit && purge(edit, clinicId)) return { changed: true, removed: edit.envelope.preferences.length, clinicId };
  awaitClinic(clinicId);
  return { ...unchanged, failed: true };
}

/** Removes the rules that another clinic has left here; false while there are some that can't be removed. */
export function removeOthersRules(): boolean {
  return !purgeIfClinicChanged().failed || editEnvelope()?.envelope.preferences.length === 0;
}

export function rulesOfClinic(): AgentPreference[] {
  return removeOthersRules() ? readEnvelope().preferences : [];
}

/** Lets a change go on with this clinic's rules and no other's, also where the purge could not be written. */
export function forClinic(edit: EnvelopeEdit, clinicId: string): EnvelopeEdit {
  if (edit.envelope.clinic_id === clinicId) return edit;
  purge(edit, clinicId);
  return { ...edit, envelope: emptyEnvelope(clinicId) };
}

export function normalClinicId(given: string | null | undefined): string | null {
  return given?.trim() || null;
}

function purge({ envelope, write }: EnvelopeEdit, clinicId: string): boolean {
  const isGone = write(emptyEnvelope(clinicId)) || deleteEnvelope();
  awaitClinic(isGone ? null : clinicId);
  clearApplied();
  despite("prefs", "pull-cursor rewind failed", () => rewindPrefPullCursor());
  despite("prefs", "remembered scopes stay", () => saveSettings({ taskScopes: undefined }));
  const { clinic_id: before, preferences } = envelope;
  if (isGone && (before || preferences.length > 0)) {
    log("prefs", `clinic changed (${before ?? "none"} → ${clinicId}) — ${preferences.length} rule(s) purged`);
  }
  return isGone;
}

function awaitedClinic(): string | null {
  return awaited === undefined ? (getSettings().awaitedClinic ?? null) : awaited;
}

/** A restart frees a file that was held open, so the settings remember what is owed. */
function awaitClinic(clinicId: string | null): void {
  if (clinicId === awaitedClinic()) return;
  awaited = clinicId;
  despite("prefs", "awaited clinic not noted", () => saveSettings({ awaitedClinic: clinicId ?? undefined }));
}

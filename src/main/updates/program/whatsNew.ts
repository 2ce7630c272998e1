// What a new version of the program brings, from its download until somebody has put that away after the install.
import { z } from "zod";
import type { WhatsNewView } from "../../../shared/channels/upkeep/updates.ts";
import { discardFiles } from "../../base/files/folders.ts";
import { jsonFile } from "../../base/files/jsonFile.ts";
import { appUpdatePath } from "../installer/folder.ts";
import { plainLines } from "../releaseNotes.ts";

const MOST_LINES = 30;

const WhatsNewSchema = z.strictObject({
  fromVersion: z.string(),
  toVersion: z.string(),
  releaseNotes: z.array(z.string()),
  downloadedAt: z.string(),
  installedAt: z.string().nullable(),
  dismissed: z.boolean(),
});
type WhatsNew = z.infer<typeof WhatsNewSchema>;

const path = () => appUpdatePath("whats-new.json");
const file = jsonFile<WhatsNew | null>(path, { schema: WhatsNewSchema, fallback: () => null, lastLineFeed: false });

export function getTarnelWhatsNew(): WhatsNewView | null {
  const record = file.read();
  if (!record) return null;
  const { fromVersion, toVersion, releaseNotes, installedAt, dismissed } = record;
  return { pending: installedAt !== null && !dismissed, fromVersion, toVersion, releaseNotes, installedAt };
}

/** With a version, only that one's news. */
export function dismissWhatsNew(toVersion?: string): void {
  const record = file.read();
  if (!record || record.dismissed || (toVersion && toVersion !== record.toVersion)) return;
  writeWhatsNew({ ...record, dismissed: true });
}

export function writeWhatsNew(record: WhatsNew): void {
  file.update(() => record);
}

/** At the start: the news of the running version become due, and those of strange versions go. */
export function reconcileWhatsNew(running: string): void {
  const record = file.read();
  if (!record) return;
  if (record.toVersion === running) {
    if (record.installedAt === null) writeWhatsNew({ ...record, installedAt: new Date().toISOString() });
  } else if (record.fromVersion !== running) discardFiles(path());
}

/** A feed gives one text, or a list of versions with a note each. */
export function normalizeReleaseNotes(notes: unknown): string[] {
  const bodies: unknown[] = Array.isArray(notes) ? notes.map((entry) => entry?.note) : [notes];
  return bodies.flatMap((body) => (typeof body === "string" ? plainLines(body) : [])).slice(0, MOST_LINES);
}

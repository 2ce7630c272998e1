// What the last engine brought, until somebody has put it away.
import { z } from "zod";
import type { CuaWhatsNewView } from "../../../shared/channels/upkeep/updates.ts";
import { jsonFile } from "../../base/files/jsonFile.ts";
import { plainLines } from "../releaseNotes.ts";
import { cuaPath } from "./activeEngine.ts";

const MOST_LINES = 8;

const CuaWhatsNewSchema = z.strictObject({
  fromVersion: z.string().nullable(),
  toVersion: z.string(),
  notes: z.array(z.string()),
  appliedAt: z.string(),
  dismissed: z.boolean(),
});
type CuaWhatsNew = z.infer<typeof CuaWhatsNewSchema>;

const file = jsonFile<CuaWhatsNew | null>(() => cuaPath("cua-whats-new.json"), {
  schema: CuaWhatsNewSchema,
  fallback: () => null,
  lastLineFeed: false,
});

export function getCuaWhatsNew(): CuaWhatsNewView | null {
  const record = file.read();
  if (!record) return null;
  const { fromVersion, toVersion, notes, dismissed } = record;
  return { pending: !dismissed, fromVersion, toVersion, notes };
}

/** With a version, only that one's news: a newer engine may have come since they were shown. */
export function dismissCuaWhatsNew(toVersion?: string): { ok: boolean } {
  const record = file.read();
  try {
    if (record && !record.dismissed && (!toVersion || toVersion === record.toVersion)) {
      writeCuaWhatsNew({ ...record, dismissed: true });
    }
    return { ok: true };
  } catch {
    return { ok: false };
  }
}

export function writeCuaWhatsNew(record: CuaWhatsNew): void {
  file.update(() => record);
}

export function splitCuaNotes(notes: string): string[] {
  return plainLines(notes).slice(0, MOST_LINES);
}

/** The engine that the maker last offered, whether this program could take it or not. */

import { z } from "zod";
import { userDataPath } from "../../base/files/folders.ts";
import { jsonFile } from "../../base/files/jsonFile.ts";

const CuaLastSeenSchema = z.strictObject({
  version: z.string(),
  minTarnelVersion: z.string(),
  engineApi: z.int(),
  compatible: z.boolean(),
  seenAt: z.string(),
});
export type CuaLastSeen = z.infer<typeof CuaLastSeenSchema>;

const file = jsonFile<CuaLastSeen | null>(() => userDataPath("cua", "cua-last-seen.json"), {
  schema: CuaLastSeenSchema,
  fallback: () => null,
  lastLineFeed: false,
});

export function readCuaLastSeen(): CuaLastSeen | null {
  return file.read();
}

export function writeCuaLastSeen(record: CuaLastSeen): void {
  file.update(() => record);
}

import { closeSync, fsyncSync, mkdirSync, openSync, renameSync, rmSync, writeFileSync } from "node:fs";
import { dirname } from "node:path";
import { blockFor } from "../time/timing.ts";

/** Writes a file whole or not at all: to a temporary name beside it, then renamed over it. */
export function writeWhole(path: string, content: string | Uint8Array, mode?: number): void {
  mkdirSync(dirname(path), { recursive: true });
  const draft = `${path}.tmp`;
  try {
    // What a killed program left half-written.
    rmSync(draft, { force: true });
    writeDraft(draft, content, mode);
    renameOver(draft, path);
  } catch (error) {
    rmSync(draft, { force: true });
    throw error;
  }
}

/** Makes a new file, whose content is on the disk when the call returns. */
export function writeDraft(path: string, content: string | Uint8Array, mode?: number): void {
  const file = openSync(path, "wx", mode);
  try {
    writeFileSync(file, content);
    fsyncSync(file);
  } finally {
    closeSync(file);
  }
}

/** Windows refuses a rename for a moment while a virus scanner or an indexer holds the target open. */
export function renameOver(from: string, to: string): void {
  for (let attempt = 1; ; attempt += 1) {
    try {
      renameSync(from, to);
      return;
    } catch (error) {
      const code = (error as NodeJS.ErrnoException).code;
      if (attempt === 5 || (code !== "EPERM" && code !== "EACCES" && code !== "EBUSY")) throw error;
      blockFor(20 * attempt);
    }
  }
}

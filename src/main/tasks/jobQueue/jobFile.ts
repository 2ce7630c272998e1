/** The file of jobs. Several processes write it, so each change is made under its lock and through a draft of its own. */

import { readdirSync, renameSync, statSync } from "node:fs";
import { basename, dirname, join } from "node:path";
import { z } from "zod";
import { discardFiles } from "../../base/files/folders.ts";
import { jsonFile } from "../../base/files/jsonFile.ts";
import { writeDraft } from "../../base/files/wholeFile.ts";
import { messageOf } from "../../base/log.ts";
import { blockFor } from "../../base/time/timing.ts";
import { StoreLockedError, StorePersistError } from "./errors.ts";
import { type AgentJob, readJobs } from "./job.ts";
import { acquireLock, type Lock } from "./lockFile.ts";

const STORE_VERSION = 1;
const RETRY_PAUSE_MS = 100;
/** What is younger may belong to a process that is still at work. */
const TMP_SWEEP_GRACE_MS = 60_000;

const schema = z.object({ jobs: z.array(z.unknown()) }).transform(({ jobs }) => storeOf(readJobs(jobs)));

export interface JobFile {
  /** Takes no lock; a store that can't be read is an empty queue. */
  read(): AgentJob[];
  /** Hands the jobs over to be changed in place; they are stored when the change calls `save`. */
  change<R>(change: (jobs: AgentJob[], save: () => void) => R): R;
}

export function jobFile(path: string, lockStaleMs: number): JobFile {
  const file = jsonFile(() => path, { schema, fallback: () => storeOf([]), lastLineFeed: false });
  const edit = () => {
    try {
      return file.edit();
    } catch (cause) {
      throw new StorePersistError(`AgentScheduler: store can't be read (${path}): ${messageOf(cause)}`, { cause });
    }
  };
  return {
    read: () => file.read().jobs,
    change(change) {
      const lock = acquireLock(`${path}.lock`, lockStaleMs);
      try {
        const { stored, save } = edit();
        return change(stored.jobs, () => save(stored, (_, text) => persist(path, text, lock)));
      } finally {
        lock.release();
      }
    },
  };
}

/** Deletes the drafts and the set-aside locks that killed processes left. */
export function sweepOrphans(path: string): void {
  const folder = dirname(path);
  const prefix = `${basename(path)}.`;
  try {
    for (const name of readdirSync(folder)) {
      const isLeftover = name.startsWith(`${prefix}lock.reap.`) || (name.startsWith(prefix) && name.endsWith(".tmp"));
      const found = isLeftover && statSync(join(folder, name), { throwIfNoEntry: false });
      if (found && Date.now() - found.mtimeMs > TMP_SWEEP_GRACE_MS) discardFiles(join(folder, name));
    }
  } catch {
    // They are in nobody's way.
  }
}

function storeOf(jobs: AgentJob[]) {
  return { version: STORE_VERSION, jobs };
}

function persist(path: string, text: string, lock: Lock): void {
  for (let attempt = 1; ; attempt += 1) {
    const draft = `${path}.${process.pid}.${Date.now()}.${Math.random().toString(36).slice(2, 8)}.tmp`;
    try {
      writeDraft(draft, text);
      lock.assertHeld();
      renameSync(draft, path);
      return;
    } catch (cause) {
      discardFiles(draft);
      if (cause instanceof StoreLockedError) throw cause;
      if (attempt === 2) {
        throw new StorePersistError(`AgentScheduler: persist failed after retry (${path}): ${messageOf(cause)}`, {
          cause,
        });
      }
      blockFor(RETRY_PAUSE_MS);
    }
  }
}

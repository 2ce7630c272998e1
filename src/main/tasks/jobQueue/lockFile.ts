/** Lets one process at a time change the store, and takes the lock from one that has died with it. */

import { randomUUID } from "node:crypto";
import { closeSync, mkdirSync, openSync, readFileSync, renameSync, writeFileSync } from "node:fs";
import { dirname } from "node:path";
import { parseJsonObject } from "../../../shared/json.ts";
import { discardFiles } from "../../base/files/folders.ts";
import { StoreLockedError } from "./errors.ts";

export interface Lock {
  /** Throws when somebody has taken the lock for a stale one. */
  assertHeld(): void;
  release(): void;
}

/** Never waits: a lock that somebody holds throws `StoreLockedError`. */
export function acquireLock(path: string, staleMs: number): Lock {
  const locked = (how: string) => new StoreLockedError(`AgentScheduler: store ${how} (${path})`);
  mkdirSync(dirname(path), { recursive: true });
  for (let pass = 1; pass <= 2; pass += 1) {
    const nonce = randomUUID();
    const lock = create(path, nonce);
    if (lock) return lock;
    const holder = bodyOf(path);
    // Released meanwhile. To set it aside now would catch the next holder's.
    if (holder === null) continue;
    if (!isStale(holder, staleMs)) throw locked("locked");

    // Two may find the same lock stale, but only one can move it; what that one has moved is judged once more.
    const aside = `${path}.reap.${nonce}`;
    if (!moved(path, aside)) continue;
    const caught = bodyOf(aside) ?? "";
    const alive = !isStale(caught, staleMs);
    if (alive) restore(path, caught);
    discardFiles(aside);
    if (alive) throw locked("locked — live lock restored after reclaim race");
    const reclaimed = create(path, nonce);
    if (reclaimed) return reclaimed;
    throw locked("locked after stale reclaim");
  }
  throw locked("locked after reclaim-race restart");
}

/** Null when there is a lock already. */
function create(path: string, nonce: string): Lock | null {
  const body = JSON.stringify({ pid: process.pid, ts: Date.now(), nonce });
  let file: number;
  try {
    file = openSync(path, "wx");
  } catch (error) {
    if (codeOf(error) === "EEXIST") return null;
    throw error;
  }
  try {
    writeFileSync(file, body);
  } catch (error) {
    close(file);
    throw error;
  }
  const isHeld = () => parseJsonObject(bodyOf(path) ?? "")?.nonce === nonce;
  return {
    assertHeld() {
      if (isHeld()) return;
      throw new StoreLockedError(
        `AgentScheduler: lock ownership lost mid-mutation (${path}) — mutation aborted, store untouched`,
      );
    },
    release() {
      close(file);
      if (isHeld()) discardFiles(path);
    },
  };
}

function isStale(body: string, staleMs: number): boolean {
  const { pid, ts } = parseJsonObject(body) ?? {};
  if (typeof pid === "number" && pid > 0 && pid !== process.pid && isGone(pid)) return true;
  return typeof ts !== "number" || Date.now() - ts > staleMs;
}

/** A process that we may not signal still lives. */
function isGone(pid: number): boolean {
  try {
    process.kill(pid, 0);
    return false;
  } catch (error) {
    return codeOf(error) === "ESRCH";
  }
}

/** Null when there is no file; empty when it can't be read. */
function bodyOf(path: string): string | null {
  try {
    return readFileSync(path, "utf8");
  } catch (error) {
    return codeOf(error) === "ENOENT" ? null : "";
  }
}

function moved(from: string, to: string): boolean {
  try {
    renameSync(from, to);
    return true;
  } catch (error) {
    if (codeOf(error) === "ENOENT") return false;
    throw error;
  }
}

function restore(path: string, body: string): void {
  try {
    writeFileSync(path, body, { flag: "wx" });
  } catch {
    // A third process has the lock by now; the first finds that out before it writes.
  }
}

function close(file: number): void {
  try {
    closeSync(file);
  } catch {
    // Who holds the lock is told by the file, not by its handle.
  }
}

function codeOf(error: unknown): string | undefined {
  return (error as NodeJS.ErrnoException).code;
}

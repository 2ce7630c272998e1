/** How skills and recipes are named, written and hashed, so that every clinic comes to the same hash. */

import { withSortedKeys } from "../../shared/json.ts";

/** A practice software's id, or a task's. Both serve as names of folders. */
export function isSegment(value: unknown): value is string {
  return typeof value === "string" && /^[a-z0-9_-]{1,64}$/.test(value);
}

export function splitTaskSignature(signature: string): { pmsId: string; taskId: string } | null {
  const [pmsId, taskId, ...more] = signature.split("::");
  return isSegment(pmsId) && isSegment(taskId) && more.length === 0 ? { pmsId, taskId } : null;
}

export function canonicalJson(value: unknown): string {
  return JSON.stringify(withSortedKeys(value));
}

export function isSha256(value: unknown): value is string {
  return typeof value === "string" && /^[0-9a-f]{64}$/.test(value);
}

/** Tries a skill that has just come from the fleet, once, when its task needs no patient and nobody is disturbed. */

import type { PMSAdapter } from "../../../shared/records/adapter.ts";
import { SKILL_TASK_POPULAR_TASKS, UNIVERSAL_PMS_DESCRIPTORS } from "../../adapters/catalogue/descriptors.ts";
import { adapterRegistry } from "../../adapters/registry.ts";
import { log, messageOf } from "../../base/log.ts";
import { MAX_CHECKS, RETRY_MS, whyBusy } from "../quietMoment.ts";

/** Skills come in bursts; each one puts the run off anew. */
const DEBOUNCE_MS = 15_000;
const NEXT_ENTRY_MS = 5000;
/** The one task that runs without parameters. */
const VERIFIED_TASK = "sync-calendar";

interface Entry {
  pmsId: string;
  attempts: number;
}

/** By task signature, oldest first. */
const queue = new Map<string, Entry>();
let timer: NodeJS.Timeout | undefined;
let draining = false;

export function onSkillInstalled({ pmsId, taskId }: { pmsId: string; taskId: string }): void {
  const key = `${pmsId}::${taskId}`;
  const task = Object.hasOwn(SKILL_TASK_POPULAR_TASKS, taskId) && SKILL_TASK_POPULAR_TASKS[taskId];
  if (task !== VERIFIED_TASK) {
    const why = task
      ? `${task} needs patient params an unattended run must not fabricate; the lane verifies on its first real use`
      : "not a mapped read facet; refreshing capabilities only";
    say(`${key} installed — ${why}`);
    adapterOf(pmsId)?.refreshCapabilities?.();
    return;
  }
  say(queue.has(key) ? `${key}: already queued — coalesced` : `${key}: queued for a post-install verify run`);
  queue.set(key, queue.get(key) ?? { pmsId, attempts: 0 });
  drainIn(DEBOUNCE_MS);
}

function drainIn(ms: number): void {
  clearTimeout(timer);
  timer = setTimeout(drain, ms).unref();
}

/** One entry each time. */
async function drain(): Promise<void> {
  const [oldest] = queue;
  if (draining || !oldest) return;
  draining = true;
  const [key, entry] = oldest;
  const adapter = adapterOf(entry.pmsId);
  const obstacle = await verify(key, entry, adapter);
  draining = false;
  if (obstacle) {
    entry.attempts += 1;
    if (entry.attempts < MAX_CHECKS) {
      say(`${key}: ${obstacle} — deferred (check ${entry.attempts}/${MAX_CHECKS})`);
      return drainIn(RETRY_MS);
    }
    queue.delete(key);
    say(`${key}: ${obstacle} — giving up after ${entry.attempts} checks; the lane verifies on its first real use`);
  }
  adapter?.refreshCapabilities?.();
  if (queue.size > 0) drainIn(NEXT_ENTRY_MS);
}

/** Answers why it has to wait; null when the entry is done with, however that went. */
async function verify(key: string, { pmsId }: Entry, adapter: PMSAdapter | undefined): Promise<string | null> {
  const busy = whyBusy();
  if (busy) return busy;
  if (!adapter?.runCuaPopularTask) {
    queue.delete(key);
    say(`${key}: no runnable adapter registered — dropped`);
    return null;
  }
  // Looking for a browser's tab takes seconds, in which a visit may begin.
  const obstacle = (await adapter.detect().catch(() => false)) ? whyBusy() : `${pmsId} window not detected`;
  if (obstacle) return obstacle;

  queue.delete(key);
  say(`${key}: starting supervised verify run (${VERIFIED_TASK})`);
  try {
    const { success, detail } = await adapter.runCuaPopularTask(VERIFIED_TASK, {});
    say(`${key}: verify run ${success ? "succeeded" : "failed"}${detail ? ` — ${detail.slice(0, 200)}` : ""}`);
  } catch (error) {
    say(`${key}: verify run threw — ${messageOf(error)}`);
  }
  return null;
}

function adapterOf(pmsId: string): PMSAdapter | undefined {
  const row = Object.values(UNIVERSAL_PMS_DESCRIPTORS).find((described) => described.pmsId === pmsId);
  return row && adapterRegistry.all().find(({ descriptor }) => descriptor.id === row.adapterId);
}

function say(message: string): void {
  log("skill-verify", message);
}

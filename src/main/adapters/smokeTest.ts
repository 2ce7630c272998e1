/** The shortest proof that an adapter reaches its practice software: a search for a few patients. */

import type { PMSAdapter } from "../../shared/adapter.ts";
import type { SmokeTestResult } from "../../shared/channels/assistants.ts";
import { messageOf } from "../base/log.ts";
import { adapterRegistry } from "./registry.ts";
import { ScreenAdapter } from "./screen/ScreenAdapter.ts";

const EMPTY_DATA_SIGNAL =
  /no appointments|today's column|empty (schedule|column|day)|no scheduled appointments (in|on|for)/i;

/** For trying a fix: a search that was answered from memory would never run the engine with it. Never rejects. */
export async function smokeTestAdapterById(adapterId: string): Promise<SmokeTestResult> {
  try {
    const adapter = adapterRegistry.get(adapterId);
    if (adapter instanceof ScreenAdapter) adapter.clearCache();
    return await probeAdapterSmokeTest(adapter);
  } catch (error) {
    return failed(error);
  }
}

export async function probeAdapterSmokeTest(adapter: PMSAdapter): Promise<SmokeTestResult> {
  const passed = (recordCount: number, how: string) => ({
    ok: true,
    recordCount,
    headline: `${adapter.descriptor.displayName} ${how}`,
  });
  // What a stopped or failed walk has left in memory would pass the test for it.
  if (adapter instanceof ScreenAdapter && adapter.remembersUnfinishedWalk) adapter.clearCache();
  try {
    const { length } = await adapter.searchPatients("a", 5);
    if (length === 0) return passed(0, "responded (empty result is fine for an empty clinic)");
    return passed(length, `returned ${length} patient(s)`);
  } catch (error) {
    if (!EMPTY_DATA_SIGNAL.test(messageOf(error))) return failed(error);
    return passed(
      0,
      "connected — reached the schedule, no appointments on that day (a data condition, not a connection problem)",
    );
  }
}

/** An adapter that answers every search with an empty list passes with any fix, and so proves none. */
export function canSmokeTest(adapterId: string): boolean {
  return !adapterRegistry.get(adapterId).patientLookupUnavailable;
}

/** A walk that gave up half-way still answers the patients it had read. */
export function passedOnUnfinishedWalk(adapterId: string): boolean {
  const adapter = adapterRegistry.get(adapterId);
  return adapter instanceof ScreenAdapter && adapter.remembersUnfinishedWalk;
}

function failed(error: unknown): SmokeTestResult {
  return { ok: false, headline: "Smoke test failed", detail: messageOf(error) };
}

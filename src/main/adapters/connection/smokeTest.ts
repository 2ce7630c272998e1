/** The shortest proof that an adapter reaches its practice software: a search for a few patients. */

import type { SmokeTestResult } from "../../../shared/channels/upkeep/doctor.ts";
import type { PMSAdapter } from "../../../shared/records/adapter.ts";
import { messageOf } from "../../base/log.ts";
import { adapterRegistry } from "../registry.ts";
import { ScreenAdapter } from "../screen/ScreenAdapter.ts";

/**
 * For trying a fix, and so stricter: a search that was answered from memory would never run the engine with it, and a
 * walk that gave up half-way still answers the patients it had read. Never rejects.
 */
export async function smokeTestAdapterById(adapterId: string): Promise<SmokeTestResult> {
  try {
    const adapter = adapterRegistry.get(adapterId);
    if (adapter instanceof ScreenAdapter) adapter.clearCache();
    const result = await probeAdapterSmokeTest(adapter);
    const gaveUp = result.ok && adapter instanceof ScreenAdapter && adapter.lastWalkWasUnfinished;
    return gaveUp ? failed("the agent read some patients, and then failed") : result;
  } catch (error) {
    return failed(error);
  }
}

/** A day that was seen to be empty answers an empty list. A search that rejects has failed, whatever its words. */
export async function probeAdapterSmokeTest(adapter: PMSAdapter): Promise<SmokeTestResult> {
  // What a stopped or failed walk has left in memory would pass the test for it.
  if (adapter instanceof ScreenAdapter && adapter.remembersUnfinishedWalk) adapter.clearCache();
  try {
    const { length } = await adapter.searchPatients("a", 5);
    const how = length > 0 ? `returned ${length} patient(s)` : "responded (empty result is fine for an empty clinic)";
    return { ok: true, recordCount: length, headline: `${adapter.descriptor.displayName} ${how}` };
  } catch (error) {
    return failed(error);
  }
}

/** An adapter that answers every search with an empty list passes with any fix, and so proves none. */
export function canSmokeTest(adapterId: string): boolean {
  return !adapterRegistry.get(adapterId).patientLookupUnavailable;
}

function failed(error: unknown): SmokeTestResult {
  return { ok: false, headline: "Smoke test failed", detail: messageOf(error) };
}

// What the wizard asks of the adapters. Whatever goes wrong is part of the answer.
import type { ConnectionOutcome, DetectionProbe } from "../../../../shared/channels/upkeep/doctor.ts";
import { adapterRegistry } from "../../../adapters/registry.ts";
import { messageOf } from "../../../base/log.ts";
import { withOneBrowserRead } from "../../../platform/browsers.ts";

export function probeAdapters(): Promise<DetectionProbe[]> {
  const ids = new Set(["open-dental", ...adapterRegistry.listCuaDriveableAdapterIds()]);
  return withOneBrowserRead(() => Promise.all([...ids].map(probe)));
}

/** Without credentials: an adapter that needs some is never detected. */
export async function testConnection(adapterId: string): Promise<ConnectionOutcome> {
  const start = performance.now();
  const measured = () => Math.round(performance.now() - start);
  try {
    const { ok, error, serverVersion, latencyMs } = await adapterRegistry.get(adapterId).testConnection({});
    const headline = ok ? "Connected" : "Connection test failed";
    return { ok, headline, detail: error, serverVersion, latencyMs: latencyMs ?? measured() };
  } catch (error) {
    const headline = "Connection test threw an unexpected error";
    return { ok: false, headline, detail: messageOf(error), latencyMs: measured() };
  }
}

async function probe(adapterId: string): Promise<DetectionProbe> {
  try {
    const adapter = adapterRegistry.get(adapterId);
    const { displayName } = adapter.descriptor;
    const detected = await adapter.detect();
    const evidence = `${displayName} ${detected ? "process / window detected" : "not found"}`;
    return { adapterId, displayName, detected, evidence };
  } catch (error) {
    return { adapterId, displayName: adapterId, detected: false, evidence: `probe error: ${messageOf(error)}` };
  }
}

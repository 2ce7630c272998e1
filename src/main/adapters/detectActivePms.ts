import type { ActivePms } from "../../shared/channels/adapters.ts";
import { adapterRegistry } from "./registry.ts";

/** The practice software that is open on this workstation; the first in the registry's order when there are several. */
export async function detectActivePms(): Promise<ActivePms> {
  const candidates = adapterRegistry.listCuaDriveableAdapterIds().map((id) => adapterRegistry.get(id));
  const open = await Promise.all(candidates.map((adapter) => adapter.detect().catch(() => false)));
  const active = candidates.find((_, index) => open[index]);
  if (!active) return { kind: "none" };
  const { id, displayName } = active.descriptor;
  return { kind: "detected", adapterId: id, displayName };
}

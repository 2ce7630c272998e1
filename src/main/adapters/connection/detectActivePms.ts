import type { ActivePms } from "../../../shared/channels/clinic/adapters.ts";
import { withOneBrowserRead } from "../../platform/browsers.ts";
import { adapterRegistry } from "../registry.ts";
import { probeUnsupportedPmsHints } from "../unsupportedPms.ts";

/**
 * The practice software that is open on this workstation; the first in the registry's order when there are several.
 * They are asked one after the other, since those in a browser may take seconds to answer.
 */
export function detectActivePms(): Promise<ActivePms> {
  return withOneBrowserRead(async () => {
    for (const adapterId of adapterRegistry.listCuaDriveableAdapterIds()) {
      const adapter = adapterRegistry.get(adapterId);
      const isOpen = await adapter.detect().catch(() => false);
      if (isOpen) return { kind: "detected", adapterId, displayName: adapter.descriptor.displayName };
    }
    const candidates = await probeUnsupportedPmsHints();
    return { kind: "none", ...(candidates.length > 0 && { unsupported: { candidates } }) };
  });
}

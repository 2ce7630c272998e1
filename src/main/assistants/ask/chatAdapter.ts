// Which practice software a question is about.
import { isDirectDbReady } from "../../adapters/openDental/directDb.ts";
import { adapterRegistry } from "../../adapters/registry.ts";
import { getSettings } from "../../base/settings.ts";
import { withOneBrowserRead } from "../../platform/browsers.ts";
import { DIRECT_OPEN_DENTAL, OPEN_DENTAL_ON_SCREEN, registered } from "./tools/adapters.ts";

let detectedAdapterId: string | undefined;

/** The one that is preferred, else the only one that is open, else Open Dental: by its database whenever that answers. */
export async function resolveAdapterId(): Promise<string | null> {
  const known = [getSettings().preferredAdapter, detectedAdapterId].find(registered);
  const id = known ?? (await detect()) ?? DIRECT_OPEN_DENTAL;
  if (!registered(id)) return null;
  if (id !== DIRECT_OPEN_DENTAL && id !== OPEN_DENTAL_ON_SCREEN) return id;
  if (!(await isDirectDbReady())) return OPEN_DENTAL_ON_SCREEN;
  if (id === OPEN_DENTAL_ON_SCREEN) detectedAdapterId = DIRECT_OPEN_DENTAL;
  return DIRECT_OPEN_DENTAL;
}

export function forgetDetectedAdapter(): void {
  detectedAdapterId = undefined;
}

async function detect(): Promise<string | undefined> {
  const ids = adapterRegistry.listCuaDriveableAdapterIds();
  const isOpen = (id: string) => adapterRegistry.get(id).detect();
  const answers = await withOneBrowserRead(() => Promise.all(ids.map((id) => isOpen(id).catch(() => false))));
  const open = ids.filter((_, index) => answers[index]);
  detectedAdapterId = open.length === 1 ? open[0] : undefined;
  return detectedAdapterId;
}

import { log } from "../../base/log.ts";
import { UNIVERSAL_PMS_DESCRIPTORS, type UniversalPmsDescriptor } from "./descriptors.ts";

/** The catalogue's rows that get an adapter: all that have none yet, or only those of them that the clinic has listed. */
export function resolveUniversalAdapterIds(
  envValue: string | undefined,
  alreadyRegistered: Set<string>,
): UniversalPmsDescriptor[] {
  const listed = envValue?.trim() ? envValue.split(",").flatMap((id) => id.trim() || []) : null;
  for (const id of listed ?? []) {
    if (!Object.hasOwn(UNIVERSAL_PMS_DESCRIPTORS, id)) warn(`no descriptor for "${id}" in this build — skipped`);
  }
  return Object.values(UNIVERSAL_PMS_DESCRIPTORS).filter(({ adapterId }) => {
    if (alreadyRegistered.has(adapterId)) return false;
    if (!listed || listed.includes(adapterId)) return true;
    warn(
      `catalog descriptor "${adapterId}" disabled by CORVANE_UNIVERSAL_PMS_IDS — it will not register or detect; unset the env (default-on) to restore it`,
    );
    return false;
  });
}

function warn(message: string): void {
  log("universal-pms", message);
}

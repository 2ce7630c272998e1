import { getCuaVersionInfo } from "../engine/version/versionInfo.ts";
import { checkNow, checkSummary } from "../updates/overTheAir/engineUpdates.ts";
import { dismissCuaWhatsNew, getCuaWhatsNew } from "../updates/overTheAir/whatsNew.ts";
import { handle } from "./handle.ts";

export function handleUpdateRequests(): void {
  handle({
    UPDATE_NOW: async () => ({
      ok: true,
      tarnel: "disabled (dev build or updater unavailable)",
      engine: checkSummary(await checkNow()),
    }),
    GET_CUA_VERSION: () => getCuaVersionInfo(),
    GET_CUA_WHATS_NEW: () => getCuaWhatsNew(),
    DISMISS_CUA_WHATS_NEW: ({ toVersion }) => dismissCuaWhatsNew(toVersion),
  });
}

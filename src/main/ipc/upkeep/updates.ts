import { getCuaVersionInfo } from "../../engine/version/versionInfo.ts";
import { checkNow, checkSummary } from "../../updates/overTheAir/engineUpdates.ts";
import { dismissCuaWhatsNew, getCuaWhatsNew } from "../../updates/overTheAir/whatsNew.ts";
import { checkNowAndMaybeInstall } from "../../updates/program/appUpdates.ts";
import { dismissWhatsNew, getTarnelWhatsNew } from "../../updates/program/whatsNew.ts";
import { did, handle } from "../handle.ts";

export function handleUpdateRequests(): void {
  handle({
    UPDATE_NOW: async () => ({
      ok: true,
      tarnel: await checkNowAndMaybeInstall(),
      engine: checkSummary(await checkNow()),
    }),
    GET_UPDATE_WHATS_NEW: () => getTarnelWhatsNew(),
    DISMISS_UPDATE_WHATS_NEW: ({ toVersion }) => did(dismissWhatsNew(toVersion)),
    GET_CUA_VERSION: () => getCuaVersionInfo(),
    GET_CUA_WHATS_NEW: () => getCuaWhatsNew(),
    DISMISS_CUA_WHATS_NEW: ({ toVersion }) => dismissCuaWhatsNew(toVersion),
  });
}

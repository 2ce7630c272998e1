import { adapterRegistry } from "./adapters/registry.ts";
import {
  activeEngineFolder,
  activeEngineVersion,
  armCorrectionForRunEnd,
  busyElsewhere,
  runHadImportError,
  runtimeHealthSettled,
  watchScreenRun,
} from "./engine/ports.ts";
import { getCuaVersionInfo } from "./engine/version/versionInfo.ts";
import { syncFleetState } from "./fleet/syncState.ts";
import { startDemo as recordDemo } from "./learning/demo/start.ts";
import { showMainWindowForStart } from "./listener/ports.ts";
import { isAutomationOverlayActive } from "./overlay/current.ts";
import { canOfferFix, offerFixOnOverlay } from "./overlay/ports.ts";
import { isLiveCallOverlayActive } from "./overlay/side/liveCall.ts";
import { openAgentLane } from "./overlay/trace/agentLane.ts";
import { rewindPrefPullCursor } from "./preferences/clinic.ts";
import { showMainWindow } from "./shell/secondLaunch.ts";
import * as chooser from "./tasks/corrections/chooser.ts";
import { resolveAdapterIdForPms, startDemo } from "./tasks/ports.ts";
import { activeVersion, getActiveCUASourceDir } from "./updates/overTheAir/engineUpdates.ts";
import { appUpdateInstallInFlight } from "./updates/program/appUpdates.ts";
import { noteEngineImportError, runtimeIsHealthy } from "./updates/runtime/runtimeSelfCheck.ts";
import { runningEngineVersion } from "./watchtower/incidents/engineVersion.ts";

/** Every question that a room asks upwards, and who answers it. */
export function connectRooms(): void {
  runningEngineVersion.connect(async () => getCuaVersionInfo().running);
  activeEngineFolder.connect(getActiveCUASourceDir);
  activeEngineVersion.connect(activeVersion);
  watchScreenRun.connect(openAgentLane);
  canOfferFix.connect(chooser.canOfferFix);
  offerFixOnOverlay.connect(chooser.offerFixOnOverlay);
  armCorrectionForRunEnd.connect(chooser.armCorrectionForRunEnd);
  resolveAdapterIdForPms.connect((pmsId) => adapterRegistry.resolveAdapterIdForPms(pmsId));
  startDemo.connect(recordDemo);
  rewindPrefPullCursor.connect(() => void syncFleetState({ resetPrefCursor: true }));
  busyElsewhere.connect(() => {
    if (isAutomationOverlayActive()) return "overlay";
    if (isLiveCallOverlayActive()) return "live-call";
    return appUpdateInstallInFlight() ? "update" : null;
  });
  runtimeHealthSettled.connect(runtimeIsHealthy);
  runHadImportError.connect(noteEngineImportError);
  showMainWindowForStart.connect(showMainWindow);
}

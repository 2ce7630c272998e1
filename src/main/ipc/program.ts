import { buildSettings } from "../base/buildSettings.ts";
import { getSettings, saveSettings } from "../base/settings.ts";
import { TARNEL_VERSION } from "../base/texts/version.ts";
import { interruptRepairCommit } from "../engine/gates/repairCommit.ts";
import { stopDemoForVisit, stopDemoIfSwitchedOff } from "../learning/demo/demoManager.ts";
import { stopShadowIfSwitchedOff } from "../learning/shadow/consent.ts";
import { syncTeachConsentWithSettings } from "../learning/teachConsent.ts";
import { syncRoomListenerWithSettings } from "../listener/listening.ts";
import { syncMicGuardWithSettings } from "../listener/micGuard/micGuard.ts";
import { reapplyCursorRing } from "../overlay/pointer/agentPointer.ts";
import { applyCaptureShield } from "../overlay/shield/captureShield.ts";
import { switchAppTarget } from "../shell/environmentSwitch.ts";
import { navigate } from "../shell/leaving.ts";
import { alignLoginItem } from "../shell/loginItem.ts";
import { answerAgreement } from "../shell/windows/agreement.ts";
import { navState } from "../shell/windows/mainWindow.ts";
import { openSettingsWindow } from "../shell/windows/settingsWindow.ts";
import { takeTokenAnswer } from "../webApp/appJwt.ts";
import { setPageBusy } from "../webApp/claims/busyClaims.ts";
import { syncRecordingThrottle, trackRecordingSender } from "../webApp/claims/pageClaims.ts";
import { setRendererRecording } from "../webApp/claims/recordingClaims.ts";
import { appTarget } from "../webApp/origin.ts";
import { getMainAppWindow } from "../webApp/windows.ts";
import { handle } from "./handle.ts";

export function handleProgramRequests(): void {
  handle({
    GET_SETTINGS: () => getSettings(),
    // These have requests of their own, which check what a save would not.
    SAVE_SETTINGS: ({ patch: { directDb: _directDb, appTarget: _appTarget, approvals: _approvals, ...patch } }) => {
      const saved = saveSettings(patch);
      syncMicGuardWithSettings();
      alignLoginItem();
      syncTeachConsentWithSettings();
      stopDemoIfSwitchedOff();
      void stopShadowIfSwitchedOff();
      applyCaptureShield();
      reapplyCursorRing();
      syncRoomListenerWithSettings();
      return saved;
    },
    OPEN_SETTINGS: () => {
      openSettingsWindow();
      return { ok: true };
    },

    GET_AGREEMENT: () => buildSettings.agreement,
    ANSWER_AGREEMENT: ({ accepted }) => {
      answerAgreement(accepted);
      return { ok: true };
    },

    ANSWER_TOKEN: ({ id, token }, page) => ({ ok: takeTokenAnswer(page, id, token) }),

    GET_VERSION: () => TARNEL_VERSION,
    GET_APP_TARGET: () => appTarget(),
    SET_APP_TARGET: ({ target }) => switchAppTarget(target),

    NAV_BACK: (_, page) => {
      navigate(page, "back");
      return { ok: true };
    },
    NAV_FORWARD: (_, page) => {
      navigate(page, "forward");
      return { ok: true };
    },
    NAV_RELOAD: (_, page) => {
      navigate(page, "reload");
      return { ok: true };
    },
    GET_NAV_STATE: (_, page) => navState(page),
    SET_RECORDING_ACTIVE: ({ active }, page) => {
      setRendererRecording(active, trackRecordingSender(page));
      if (active) {
        interruptRepairCommit("recording");
        stopDemoForVisit();
      }
      if (page === getMainAppWindow()?.webContents) syncRecordingThrottle(page);
      return { ok: true };
    },
    SET_PAGE_BUSY: ({ busy, reasons }, page) => {
      if (setPageBusy(busy, trackRecordingSender(page), Date.now(), reasons)) interruptRepairCommit("page_busy");
      return { ok: true };
    },
    SET_TITLE: ({ title }) => {
      getMainAppWindow()?.setTitle(title);
      return { ok: true };
    },
  });
}

import type { SentOn } from "../shared/channels/index.ts";
import type { Settings } from "../shared/settings.ts";
import { ask, hear } from "./wire.ts";

export const program = {
  getSettings: () => ask("tarnel:settings:get"),
  saveSettings: (patch: Settings) => ask("tarnel:settings:save", { patch }),
  openSettings: () => ask("tarnel:settings:open"),

  getAgreement: () => ask("tarnel:agreement:get"),
  answerAgreement: (accepted: boolean) => ask("tarnel:agreement:answer", { accepted }),

  onTokenRequested: hear("tarnel:token:requested"),
  answerToken: (id: string, token: string | null) => ask("tarnel:token:answer", { id, token }),

  getVersion: () => ask("tarnel:app:version"),
  getAppTarget: () => ask("tarnel:appTarget:get"),
  setAppTarget: (target: SentOn<"tarnel:appTarget:set">["target"]) => ask("tarnel:appTarget:set", { target }),

  navBack: () => ask("tarnel:nav:back"),
  navForward: () => ask("tarnel:nav:forward"),
  navReload: () => ask("tarnel:nav:reload"),
  getNavState: () => ask("tarnel:nav:getState"),
  onNavState: hear("tarnel:event:navState"),
  setTitle: (title: string) => ask("tarnel:titleBar:setTitle", { title }),

  onDailySyncDue: hear("tarnel:event:dailySyncDue"),
  onIdleRefreshDue: hear("tarnel:event:idleRefreshDue"),

  setRecordingActive: (active: boolean) => ask("tarnel:recording:setActive", { active }),
  setPageBusy: (busy: boolean, reasons?: unknown) =>
    ask("tarnel:page:setBusy", Array.isArray(reasons) ? { busy, reasons } : { busy }),
};

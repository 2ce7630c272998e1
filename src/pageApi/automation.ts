import type { SentOn } from "../shared/channels/index.ts";
import type { Rect } from "../shared/chrome/chromeGeometry.ts";
import { ask, hear, tell } from "./wire.ts";

type SilenceWarning = SentOn<"tarnel:silenceWarning:show">;

export const automation = {
  cancelAutomation: () => ask("tarnel:automation:cancel"),
  finishAutomation: () => ask("overlay:automation:finish"),
  retryAutomation: () => ask("tarnel:automation:retry"),
  dismissAutomation: () => ask("tarnel:automation:dismiss"),
  answerAutomation: (choice: string) => ask("tarnel:automation:answer", { choice }),
  settleApprove: () => ask("tarnel:automation:settleApprove"),
  settleRefine: () => ask("tarnel:automation:settleRefine"),
  settleDismiss: () => ask("tarnel:automation:settleDismiss"),
  requestTeachWorkflow: () => ask("tarnel:automation:requestTeach"),

  overlayPainted: () => ask("tarnel:automation:painted"),
  overlayChromeRects: (rects: Rect[]) => tell("tarnel:automation:chromeRects", { rects }),
  setOverlayMouseInteractive: (interactive: boolean) => ask("tarnel:automation:setMouseInteractive", { interactive }),
  setOverlayTextEntry: (active: boolean, focus: boolean) => ask("tarnel:automation:textEntry", { active, focus }),
  setOverlayGrow: (extraPx: number) => ask("tarnel:automation:setGrow", { extraPx }),
  startOverlayDrag: () => ask("tarnel:automation:startDrag"),
  endOverlayDrag: () => ask("tarnel:automation:endDrag"),

  onAutomationState: hear("tarnel:automation:state"),
  onAutomationProgress: hear("tarnel:automation:progress"),
  onAutomationBackdrop: hear("tarnel:automation:backdrop"),
  onAutomationLiveBackdrop: hear("tarnel:automation:liveBackdrop"),
  onAutomationGlass: hear("tarnel:automation:glass"),
  onOverlayShown: hear("tarnel:automation:shown"),
  onOverlayLeaving: hear("tarnel:automation:leaving"),
  onCuaCancelled: hear("tarnel:event:cuaCancelled"),
  onCuaVerdictTimedOut: hear("tarnel:event:cuaVerdictTimedOut"),
  onPrefComposeRequested: hear("tarnel:event:prefComposeRequested"),

  scribeHudEnd: () => ask("tarnel:scribe-hud:end"),
  onScribeLevel: hear("tarnel:scribe-hud:level"),
  scribeHud: {
    update: (state: SentOn<"tarnel:scribe-hud:update">) => ask("tarnel:scribe-hud:update", state),
    level: (level: number) => tell("tarnel:scribe-hud:level-in", level),
    onEnd: hear("tarnel:scribe-hud:end-requested"),
  },
  showSilenceWarning: ({ appointmentId, endsAtMs }: SilenceWarning) =>
    ask("tarnel:silenceWarning:show", { appointmentId, endsAtMs }),
  hideSilenceWarning: (appointmentId: string) => ask("tarnel:silenceWarning:hide", { appointmentId }),
  onSilenceWarningChoice: hear("tarnel:silenceWarning:choice"),

  updateLiveCallOverlay: (view: SentOn<"tarnel:liveCall:update">["view"]) => ask("tarnel:liveCall:update", { view }),
  takeOverLiveCall: () => ask("tarnel:liveCall:takeOver"),
  onLiveCallState: hear("tarnel:liveCall:state"),
  onLiveCallTakeOverRequested: hear("tarnel:event:liveCallTakeOver"),

  onShowSnippet: hear("event:show-snippet"),
  copySnippet: async () => void (await ask("snippet:copy")),
  dismissSnippet: async () => void (await ask("snippet:dismiss")),
  pasteSnippetReply: () => ask("snippet:paste"),
  sendSnippetReply: (text: string) => ask("snippet:send-reply", { text }),
  focusSnippetReply: (focus: boolean) => ask("snippet:focus", { focus }),
};

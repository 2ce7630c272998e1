import { IPC } from "../../../shared/channels/index.ts";
import { interruptRepairCommit } from "../../engine/gates/repairCommit.ts";
import { onScribeHudEnd, scribeHudEndPressed, scribeHudLevel, updateScribeHud } from "../../overlay/cards/scribe.ts";
import { hideSilenceWarning, showSilenceWarning } from "../../overlay/cards/silenceWarning.ts";
import { requestLiveCallTakeOver, updateLiveCallOverlay } from "../../overlay/side/liveCall.ts";
import {
  copySnippet,
  destroySnippetOverlay,
  focusSnippetReply,
  pasteSnippetReply,
  sendSnippetReply,
} from "../../overlay/side/snippet.ts";
import { sendTo } from "../../webApp/broadcast.ts";
import { getMainAppWindow } from "../../webApp/windows.ts";
import { did, handle, listen } from "../handle.ts";

/** The cards over other programs: those of a visit, a live call's, and support's. */
export function handleCardRequests(): void {
  handle({
    SCRIBE_HUD_UPDATE: (update) => ({ shown: updateScribeHud(update) }),
    SCRIBE_HUD_END: () => did(scribeHudEndPressed()),
    SHOW_SILENCE_WARNING: showSilenceWarning,
    HIDE_SILENCE_WARNING: ({ appointmentId }) => hideSilenceWarning(appointmentId),

    UPDATE_LIVE_CALL: ({ view }, page) => {
      if (view.status === "live") interruptRepairCommit("live_call");
      return did(updateLiveCallOverlay(view, page));
    },
    TAKE_OVER_LIVE_CALL: () => did(requestLiveCallTakeOver()),

    SNIPPET_COPY: async () => did(await copySnippet()),
    SNIPPET_DISMISS: () => did(destroySnippetOverlay()),
    SNIPPET_PASTE: async () => ({ ok: true, text: await pasteSnippetReply() }),
    SNIPPET_SEND_REPLY: ({ text }) => ({ ok: sendSnippetReply(text) }),
    SNIPPET_FOCUS: ({ focus }) => did(focusSnippetReply(focus)),
  });
  listen(IPC.SCRIBE_HUD_LEVEL, scribeHudLevel);
  onScribeHudEnd(() => sendTo(getMainAppWindow(), IPC.EVENT_SCRIBE_HUD_END, undefined));
}

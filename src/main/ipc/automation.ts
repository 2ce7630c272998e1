import { IPC } from "../../shared/channels/index.ts";
import { cancelAutomationByUser } from "../overlay/activity/cancelAutomation.ts";
import { sendScribeLevel } from "../overlay/paint.ts";
import { presses } from "../overlay/waits/presses.ts";
import { requestTeach } from "../overlay/waits/teach.ts";
import { endOverlayDrag, setOverlayGrow, startOverlayDrag } from "../overlay/window/cardMoves.ts";
import { setOverlayMouseInteractive } from "../overlay/window/clickThrough.ts";
import { setOverlayTextEntry } from "../overlay/window/keyboard.ts";
import { noteOverlayPainted } from "../overlay/window/reveal.ts";
import { handle, listen } from "./handle.ts";

export function handleAutomationRequests(): void {
  handle({
    CANCEL_AUTOMATION: cancelAutomationByUser,
    ANSWER_AUTOMATION: ({ choice }) => did(presses.emit("answer", choice)),
    RETRY_AUTOMATION: () => did(presses.emit("retry")),
    DISMISS_AUTOMATION: () => did(presses.emit("dismiss")),
    FINISH_AUTOMATION: () => did(presses.emit("finish")),

    SETTLE_APPROVE: () => did(presses.emit("verdict", "approved")),
    SETTLE_REFINE: () => did(presses.emit("verdict", "refine")),
    SETTLE_DISMISS: () => did(presses.emit("verdict", "dismissed")),
    AUTOMATION_REQUEST_TEACH: requestTeach,

    OVERLAY_PAINTED: (_, page) => did(noteOverlayPainted(page)),
    SET_OVERLAY_MOUSE_INTERACTIVE: ({ interactive }) => did(setOverlayMouseInteractive(interactive)),
    OVERLAY_TEXT_ENTRY: ({ active, focus }) => ({
      ok: true,
      focused: setOverlayTextEntry({ active: active === true, focus: focus === true }),
    }),
    SET_OVERLAY_GROW: ({ extraPx }) => did(setOverlayGrow(extraPx)),
    START_OVERLAY_DRAG: () => did(startOverlayDrag()),
    END_OVERLAY_DRAG: () => did(endOverlayDrag()),
  });
  listen(IPC.SCRIBE_HUD_LEVEL, sendScribeLevel);
}

/** The page asks for no more than to be heard. */
function did(_done: unknown): { ok: true } {
  return { ok: true };
}

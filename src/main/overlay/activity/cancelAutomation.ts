import { IPC } from "../../../shared/channels/index.ts";
import { killAllInflightChildren } from "../../engine/process/children.ts";
import { broadcast } from "../../webApp/broadcast.ts";
import { correctionLadderOwnsOverlay } from "../waits/corrections.ts";
import { presses } from "../waits/presses.ts";

/** The person's stop: ends every engine run. On a correction's own pane it answers the correction, and ends none. */
export function cancelAutomationByUser(onOverlay = false): { ok: true; killed: number } {
  const killed = onOverlay && correctionLadderOwnsOverlay() ? 0 : killAllInflightChildren("user");
  if (killed > 0) broadcast(IPC.EVENT_CUA_CANCELLED, undefined);
  presses.emit("cancel");
  return { ok: true, killed };
}

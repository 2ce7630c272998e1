import { IPC } from "../../../shared/channels/index.ts";
import { killAllInflightChildren } from "../../engine/process/children.ts";
import { broadcast } from "../../webApp/broadcast.ts";
import { overlayOwnerKind } from "../current.ts";
import { isRunOnCallCard } from "../side/strip.ts";
import { correctionLadderOwnsOverlay } from "../waits/corrections.ts";
import { presses } from "../waits/presses.ts";

/** The person's stop: ends every engine run. On the overlay it is meant for what stands there, and that may be no run. */
export function cancelAutomationByUser(onOverlay = false): { ok: true; killed: number } {
  const killed = onOverlay && showsNoRun() ? 0 : killAllInflightChildren("user");
  if (killed > 0) broadcast(IPC.EVENT_CUA_CANCELLED, undefined);
  presses.emit("cancel");
  return { ok: true, killed };
}

/** A correction's question, or one that was up before a call whose card has the run. A demo is at work, too. */
function showsNoRun(): boolean {
  return correctionLadderOwnsOverlay() || (isRunOnCallCard() && overlayOwnerKind() !== "running");
}

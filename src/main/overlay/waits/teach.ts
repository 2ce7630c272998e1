import { log } from "../../base/log.ts";
import {
  endLiveRunForCorrection,
  hasLiveRun,
  liveRunIsCorrectable,
  liveTeachAvailable,
} from "../../engine/run/liveTeachRun.ts";
import { rebroadcastLastCuaRunFailureWithTeach } from "../../watchtower/notices/noticeMemory.ts";
import { canOfferFix, offerFixOnOverlay } from "../ports.ts";
import { isRunOnCallCard } from "../side/strip.ts";

/** Whether a person may take the run on the overlay over, to teach how it is done. */
export function canTeachLiveRun(): boolean {
  return isLiveRunShown() && liveTeachAvailable() && liveRunIsCorrectable();
}

/**
 * A person wants to teach what the overlay shows: a run at work, or one that has failed. `chooser` says that the overlay
 * asks them next what should have been done; without it the web app is told of their wish.
 */
export function requestTeach(): { ok: boolean; chooser?: true } {
  if (isLiveRunShown()) return endLiveRunForCorrection() ? { ok: true, chooser: true } : { ok: false };
  if (!canOfferFix()) return { ok: rebroadcastLastCuaRunFailureWithTeach() };
  offerFixOnOverlay().catch((error) => log("overlay", `correction chooser failed: ${error}`));
  return { ok: true, chooser: true };
}

/** What the overlay still shows during a call is older than the run on that call's card. */
function isLiveRunShown(): boolean {
  return hasLiveRun() && !isRunOnCallCard();
}

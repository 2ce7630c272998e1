/** When a test for the fleet may take the mouse: nobody has asked for it, so it must disturb nobody. */

import { inflightChildCount } from "../engine/process/children.ts";
import { isAutomationOverlayActive } from "../overlay/current.ts";
import { overlayIsFree } from "../overlay/openAutomationOverlay.ts";
import { isLiveCallOverlayActive } from "../overlay/side/liveCall.ts";
import { isRendererBusy } from "../webApp/claims/pageClaims.ts";

export const RETRY_MS = 60_000;
export const MAX_CHECKS = 10;
/** Somebody may be reading what the failed run has left undone. Its pane may never be dismissed. */
const FAILURE_STAYS_MS = 3 * 60_000;

export function whyBusy(): string | null {
  if (inflightChildCount() > 0) return "another CUA child is in flight";
  if (isRendererBusy()) return "a page is recording or busy";
  if (isLiveCallOverlayActive()) return "a call is on";
  return isAutomationOverlayActive() || !overlayIsFree(FAILURE_STAYS_MS) ? "the overlay is active" : null;
}

/** When a test for the fleet may take the mouse: nobody has asked for it, so it must disturb nobody. */

import { inflightChildCount } from "../engine/process/children.ts";
import { isAutomationOverlayActive } from "../overlay/current.ts";
import { isRendererBusy } from "../webApp/claims/pageClaims.ts";

export const RETRY_MS = 60_000;
export const MAX_CHECKS = 10;

export function whyBusy(): string | null {
  if (inflightChildCount() > 0) return "another CUA child is in flight";
  if (isRendererBusy()) return "a page is recording or busy";
  return isAutomationOverlayActive() ? "the overlay is active" : null;
}

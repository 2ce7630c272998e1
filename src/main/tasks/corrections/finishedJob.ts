import type { OverlayState } from "../../../shared/chrome/overlayState.ts";
import type { CuaLane, LaneChip } from "../../../shared/runs/lane.ts";
import type { FieldObserved } from "../../engine/output/stepLines.ts";
import { currentOverlayGeneration } from "../../overlay/current.ts";
import type { OverlayHandle } from "../../overlay/ownerHandle.ts";

/** A run that is over, well or badly, as verdicts and corrections know it. */
export interface FinishedJob {
  overlay: OverlayHandle;
  runId: string;
  pmsId: string;
  taskId: string;
  /** Verdicts and rules are filed under this one. */
  plannerTaskId: string;
  /** The practice software's name. */
  displayName: string;
  receiptId: string | null;
  /** The form fields that the engine met. */
  observed: FieldObserved[];
  lane?: CuaLane | null;
  overlayLane?: LaneChip | null;
  skillLibraryRoot?: string;
  /** It failed, and the web app was told. */
  reported?: boolean;
}

/** The overlay of a finished run, which the next run may take at any moment. */
export interface Panes {
  /** False, and nothing painted, when the overlay is no longer the run's. */
  paint(state: OverlayState): boolean;
  generation: number;
}

export function panesOn(overlay: OverlayHandle): Panes {
  return {
    generation: currentOverlayGeneration(),
    paint(state) {
      const isOurs = overlay.isOwner() && !overlay.window.isDestroyed();
      if (isOurs) overlay.setState(state);
      return isOurs;
    },
  };
}

/** The chip that a pane about this run carries. */
export function laneOf({ overlayLane }: FinishedJob): { lane?: LaneChip } {
  return overlayLane ? { lane: overlayLane } : {};
}

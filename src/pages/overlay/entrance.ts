import { root } from "../shared/dom.ts";
import { tarnel, tell } from "../shared/tarnel.ts";
import { within } from "../shared/timing.ts";
import { probeMotion } from "./glass/consoleLines.ts";
import { firstFramesAreOver } from "./glass/liveBackdrop.ts";
import { releaseWhatIsGone } from "./pointer.ts";

const SEED_WAIT_MS = 600;

let painted = false;

/** Every piece unfolds once the window is on screen, and folds away before it goes. */
export function watchWindow(): void {
  if (tarnel.onOverlayShown) root.dataset.awaitShown = "";
  tarnel.onOverlayShown?.(() => {
    delete root.dataset.awaitShown;
  });
  tarnel.onOverlayLeaving?.(() => {
    root.dataset.leaving = "";
    releaseWhatIsGone();
  });
}

/** The window is still hidden when the first state comes: it is painted whole and at once, and only then shown. */
export async function paintWhole(seedPending: boolean, paint: () => void): Promise<void> {
  delete root.dataset.leaving;
  if (painted) return paint();
  painted = true;
  root.dataset.firstPaint = "";
  paint();
  for (let frame = 0; frame < 3; frame += 1) await new Promise(requestAnimationFrame);
  const seed = firstFramesAreOver();
  if (seedPending) await within(seed, SEED_WAIT_MS);
  delete root.dataset.firstPaint;
  tell(tarnel.overlayPainted?.());
  probeMotion();
}

import { tarnel } from "../shared/tarnel.ts";
import { applyCardState } from "./card/card.ts";
import { applyChromeState } from "./chrome/agentChrome.ts";
import { setScribeLevel } from "./chrome/scribeMeter.ts";
import { paintWhole, watchWindow } from "./entrance.ts";
import { releaseWhatIsGone, watchPointer } from "./pointer.ts";
import { holdLineAfter, paintProgress } from "./progress/progressLine.ts";
import { readState } from "./readState.ts";

watchWindow();
watchPointer();

tarnel.onAutomationState?.((given) => {
  const state = readState(given);
  paintWhole(() => {
    applyCardState(state);
    applyChromeState(state);
    holdLineAfter(state);
    releaseWhatIsGone();
  });
});
tarnel.onAutomationProgress?.(paintProgress);
tarnel.onScribeLevel?.(setScribeLevel);

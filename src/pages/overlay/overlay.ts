import { tarnel } from "../shared/tarnel.ts";
import { applyCardState } from "./card/card.ts";
import { applyChromeState } from "./chrome/agentChrome.ts";
import { setScribeLevel } from "./chrome/scribeMeter.ts";
import { paintWhole, watchWindow } from "./entrance.ts";
import { probeMotion } from "./glass/consoleLines.ts";
import { takeDecisionBackdrop } from "./glass/decisionBackdrop.ts";
import { applyGlassMode } from "./glass/layGlass.ts";
import { takeLiveBackdrop } from "./glass/liveBackdrop.ts";
import { releaseWhatIsGone, watchPointer } from "./pointer.ts";
import { holdLineAfter, paintProgress } from "./progress/progressLine.ts";
import { readState } from "./readState.ts";

watchWindow();
watchPointer();

tarnel.onAutomationState?.((given) => {
  const state = readState(given);
  paintWhole(state.glassSeed === true, () => {
    applyCardState(state);
    applyChromeState(state);
    holdLineAfter(state);
    releaseWhatIsGone();
    probeMotion();
  });
});
tarnel.onAutomationProgress?.(paintProgress);
tarnel.onAutomationBackdrop?.(takeDecisionBackdrop);
tarnel.onAutomationLiveBackdrop?.(takeLiveBackdrop);
tarnel.onAutomationGlass?.(({ glass }) => applyGlassMode(glass));
tarnel.onScribeLevel?.(setScribeLevel);

// Takes the place of openAutomationOverlay.ts in tests of runs: the overlay's own waits, without its window.
import { currentOverlayGeneration, nextOverlayGeneration } from "../../src/main/overlay/current.ts";
import { awaitOverlayAnswer, awaitOverlayUserResponse } from "../../src/main/overlay/waits/answers.ts";
import type { OverlayState } from "../../src/shared/chrome/overlayState.ts";

export const painted: OverlayState[] = [];

export function openAutomationOverlay() {
  const generation = nextOverlayGeneration();
  const isOwner = () => generation === currentOverlayGeneration();
  return {
    window: { isDestroyed: () => false },
    setState: (state: OverlayState) => painted.push(state),
    endRun() {},
    isOwner,
    destroyIfOwner: isOwner,
    supportsSettle: true,
    waitForSettleVerdict: async () => ({ kind: "expired" }),
    waitForUserResponse: (ms?: number) => awaitOverlayUserResponse(ms, generation).promise,
    waitForAnswer: awaitOverlayAnswer.bind(null, generation),
  };
}

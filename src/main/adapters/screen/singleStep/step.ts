// Work that the overlay shows as one step with the engine's thoughts under it. It has no second try and no correction.
import { publicFailureDetail, withDoubt } from "../../../engine/output/sentences.ts";
import type { PmsScreen, ScreenEngineOptions } from "../../../tasks/screen/pmsScreen.ts";
import { StepTimeline } from "../../../tasks/screen/StepTimeline.ts";
import { stoppedDetail, UNFINISHED } from "../../../tasks/screen/stoppedRun.ts";

interface Step {
  id: string;
  title: string;
  env?: Record<string, string>;
  /** Hears the engine's lines too. */
  read?(line: string): void;
}

/** Takes the mouse and shows the step; the engine is to start at once, with the options answered. */
export async function beginStep(screen: PmsScreen, { id, title, env = {}, read }: Step): Promise<ScreenEngineOptions> {
  const timeline = new StepTimeline({ id, title, showsTurns: false, show: screen.showSteps });
  await screen.takeMouse();
  timeline.start();
  return screen.engineOptions(env, (line) => {
    read?.(line);
    timeline.read(line);
  });
}

interface Failure {
  headline: string;
  /** In the engine's words. */
  detail: string;
  /** Stands in when the engine said nothing. */
  otherwise?: string;
  mayHaveWritten: boolean;
  /** Where to look for what it may have changed. */
  whereToLook?: string | null;
  stopped?: boolean;
}

/** Leaves the failure on screen until it is dismissed; the program's windows come back at once. */
export function leaveFailure(screen: PmsScreen, failure: Failure): void {
  const { headline, detail, otherwise = UNFINISHED, mayHaveWritten, whereToLook = null, stopped } = failure;
  const said = stopped ? stoppedDetail(screen) : (publicFailureDetail(detail, mayHaveWritten) ?? otherwise);
  const dismissed = screen.showFailure({
    kind: "error",
    headline,
    detail: withDoubt(said, whereToLook),
    canRetry: false,
    ...(stopped && { stopped }),
  });
  screen.leavePane(dismissed, "now");
}

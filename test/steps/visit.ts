// People talk in the room or on the phone.
import type { Page } from "playwright-core";
import { callView } from "../../dev/gallery/sideCards.ts";
import { playIntoMicrophone } from "../../dev/practice/sound/microphone.ts";
import { SOUNDS } from "../../dev/practice/sound/sounds.ts";
import type { LiveCallView } from "../../src/shared/channels/clinic/automation.ts";
import { PATIENCE_MS } from "../patience.ts";
import { openArea, type Program } from "../program.ts";

/** For a program whose listener is off: a microphone plays what it had when it was opened. */
export async function listenToVisit(program: Program, page: Page): Promise<void> {
  playIntoMicrophone(program.home, SOUNDS.visit());
  await openArea(page, "Visit");
  await switchListener(page, true);
  await program.said(/microphone open \(16000 Hz\)/, 2 * PATIENCE_MS);
}

/**
 * Waits in real time: the detector wants three quarters of a minute of talk. On a machine that is too busy to pass the
 * sound on, the listener gives the microphone up for minutes; the person switches it off and on, and talks on.
 */
export async function startVisitWhenOffered(program: Program, page: Page): Promise<void> {
  const count = (words: string) => program.output.split(words).length - 1;
  let offers = 0;
  let stalls = 0;
  const hasStarted = async () => {
    // Not waited for: an offer may be taken back, or its countdown may start the visit first.
    for (; offers < count("check verdict=visit"); offers += 1) pressStart(program).catch(() => {});
    for (; stalls < count("unavailable: stalled"); stalls += 1) {
      for (const enabled of [false, true]) await switchListener(page, enabled);
    }
    return /start \w+ → ok/.test(program.output);
  };
  await program.until("the visit to start", hasStarted, 6 * PATIENCE_MS);
  await page.getByText("Recording Owen Whitford").waitFor();
  await program.said(/capture stop \(recording_started\)/);
}

/** As the web app tells of a call. It stays so until it is told otherwise. */
export function tellCall(page: Page, changes?: Partial<LiveCallView>): Promise<unknown> {
  return page.evaluate((view) => window.corvaneTarnel.updateLiveCallOverlay(view), callView(changes));
}

function switchListener(page: Page, enabled: boolean): Promise<unknown> {
  return page.evaluate((roomListener) => window.corvaneTarnel.saveSettings({ roomListener }), { enabled });
}

async function pressStart(program: Program): Promise<void> {
  await (await program.page("overlay")).getByRole("button", { name: "Start appointment" }).click();
}

// People talk in the room or on the phone.
import type { Page } from "playwright-core";
import { callView } from "../../dev/gallery/sideCards.ts";
import { playIntoMicrophone } from "../../dev/practice/sound/microphone.ts";
import { SOUNDS } from "../../dev/practice/sound/sounds.ts";
import type { LiveCallView } from "../../src/shared/channels/clinic/automation.ts";
import { PATIENCE_MS } from "../patience.ts";
import { openArea, type Program } from "../program.ts";
import { pressLast } from "../support/onScreen.ts";

/** For a program whose listener is off: a microphone plays what it had when it was opened. */
export async function listenToVisit(program: Program, page: Page): Promise<void> {
  playIntoMicrophone(program.home, SOUNDS.visit());
  await openArea(page, "Visit");
  await switchListenerOn(program, page);
}

/** The first sound has ten seconds by the clock, and a busy machine needs more to open the page: the clock waits for it. */
export async function switchListenerOn(program: Program, page: Page): Promise<void> {
  await page.evaluate(() => window.corvaneTarnel.saveSettings({ roomListener: { enabled: true } }));
  await program.said(/capture start/);
  await program.order({ clockStands: true });
  await program.said(/microphone open \(16000 Hz\)/);
  await program.order({ clockStands: false });
}

/** Waits in real time: the detector wants three quarters of a minute of talk. */
export async function startVisitWhenOffered(program: Program, page: Page): Promise<void> {
  await program.said(/check verdict=visit/, 3 * PATIENCE_MS);
  const started = program.said(/start \w+ → ok/);
  const pressed = program.page("overlay").then((card) => pressLast(card, "Start appointment"));
  // The card's countdown starts the visit too, and may be quicker than a busy machine's hand.
  await Promise.race([pressed, started]);
  await started;
  await page.getByText("Recording Owen Whitford").waitFor();
  await program.said(/capture stop \(recording_started\)/);
}

/** As the web app tells of a call. It stays so until it is told otherwise. */
export function tellCall(page: Page, changes?: Partial<LiveCallView>): Promise<unknown> {
  return page.evaluate((view) => window.corvaneTarnel.updateLiveCallOverlay(view), callView(changes));
}

/*
 * Starts the whole program with a practice microphone and follows what it hears and how loud it is
 * set. The first test carries a played visit from the listener's page through the check to the
 * offer on the overlay, and on into a recording. The second drives the settings window while the
 * desktop changes the volume underneath. Both end by waiting until no child process is left, so a
 * helper that lingers fails them.
 */
import { expect, test } from "vitest";
import { playIntoMicrophone } from "../dev/practice/sound/microphone.ts";
import { SOUNDS } from "../dev/practice/sound/sounds.ts";
import { openArea, startProgram } from "./program.ts";

// The one test that waits in real time: the detector wants three quarters of a minute of talk.
test.concurrent("a visit is heard, checked by the page, offered, and recorded", async () => {
  // The listener starts switched off, so the sound is in place and the Visit area is open before
  // it takes the microphone.
  await using program = await startProgram({ settings: { roomListener: { enabled: false } } });
  playIntoMicrophone(program.home, SOUNDS.visit());
  const page = await program.page("main");
  await openArea(page, "Visit");
  await page.evaluate(() => window.corvaneTarnel.saveSettings({ roomListener: { enabled: true } }));
  await program.said(/microphone open \(16000 Hz\)/, 30_000);
  await page.getByText("Status: listening").waitFor();

  const ear = await program.page("roomListener");
  // The listener's page gets a bridge of its own with two entries and nothing of the app's, so it
  // can't save settings or start a recording.
  expect(await ear.evaluate("[typeof corvaneTarnel, Object.keys(roomListener)]")).toEqual([
    "undefined",
    ["chunk", "status"],
  ]);

  await program.said(/check verdict=visit/, 150_000);
  const card = await program.page("overlay");
  await card.getByRole("button", { name: "Start appointment" }).click();
  await program.said(/start accepted → ok/);
  await page.getByText("Recording Owen Whitford").waitFor();
  // The recording ends the listener's capture: its status turns idle and its backstage page has to
  // be gone.
  await page.getByText("Status: idle (An appointment is running)").waitFor();
  await program.said(/capture stop \(recording_started\)/);
  expect((await program.desk()).backstage).toEqual([]);

  await page.getByRole("button", { name: "End the visit" }).click();
  expect(await program.quit()).toBe(0);
  await program.until("its children to end", async () => program.leftRunning().length === 0);
});

test.concurrent("the settings show both switches at work, and closing the last window ends it all", async () => {
  await using program = await startProgram();
  await (await program.page("main")).getByRole("button", { name: "Settings" }).click();
  const settings = await program.page("settings");
  const desktop = await program.desktop();

  await settings.getByText("Microphone (Salle de soins, côté fenêtre) is at 100%.").waitFor();
  // The program must undo the drop to 40% by itself, and count it.
  await desktop.changeMicrophone({ volumePercent: 40 });
  await settings.getByText("Corrected once so far.").waitFor();
  await settings.getByText("Listening now.").waitFor();
  await settings.getByLabel("Keep the microphone turned up").uncheck();
  await settings.getByText("Off.", { exact: true }).waitFor();
  await settings.getByLabel("Keep the microphone turned up").check();
  await settings.getByText("is at 100%.").waitFor();

  // With main closed, the settings window and one backstage page keep the program alive. Closing
  // the settings ends both, with exit code 0.
  await program.order({ close: "main" });
  await program.until("the main window to close", async () => (await program.desk()).windows.length === 1);
  expect((await program.desk()).backstage).toHaveLength(1);
  await program.order({ close: "settings" });
  expect(await program.ended()).toBe(0);
  await program.until("its children to end", async () => program.leftRunning().length === 0);
});

/*
 * Follows the room listener from hearing a visit to the offer on a card and the recording, and
 * checks what takes the offer down and what ends the program. The tests run concurrently, so each
 * starts its own program, with the listener off at first, and disposes of it at the end of its
 * scope. Windows, hidden pages and leftover processes are read from the program itself.
 */
import { expect, test } from "vitest";
import { PATIENCE_MS } from "../patience.ts";
import { startProgram } from "../program.ts";
import { listenToVisit, startVisitWhenOffered, switchListenerOn } from "../steps/visit.ts";

test.concurrent("a visit is heard, checked by the page, offered, and recorded", async () => {
  await using program = await startProgram({ settings: { roomListener: { enabled: false } } });
  const page = await program.page("main");
  await listenToVisit(program, page);
  await page.getByText("Status: listening").waitFor();

  const ear = await program.page("roomListener");
  // The listening page gets a narrow bridge: two functions of its own, and no access to the main
  // page's `corvaneTarnel`.
  expect(await ear.evaluate("[typeof corvaneTarnel, Object.keys(roomListener)]")).toEqual([
    "undefined",
    ["chunk", "status"],
  ]);

  await startVisitWhenOffered(program, page);
  await page.getByText("Status: idle (An appointment is running)").waitFor();
  // While the appointment runs, the listener's hidden page is gone, not merely idle.
  expect((await program.desk()).backstage).toEqual([]);

  await page.getByRole("button", { name: "End the visit" }).click();
  expect(await program.quit()).toBe(0);
  await program.until("its children to end", async () => program.leftRunning().length === 0);
});

test.concurrent("a screen that is locked takes the offer down, and nothing is recorded behind it", async () => {
  await using program = await startProgram({ settings: { roomListener: { enabled: false } } });
  const page = await program.page("main");
  await listenToVisit(program, page);
  // The lock has to come after the verdict; otherwise there might be no offer yet to take down.
  // Hearing and checking take longer than one step, hence the threefold patience.
  await program.said(/check verdict=visit/, 3 * PATIENCE_MS);
  await program.order({ locked: true });
  await page.getByText("Status: idle (Snoozed)").waitFor();
  await program.until("the card to go", async () => (await program.desk()).windows.length === 1);
  expect(program.output).not.toContain("start request");
});

test.concurrent("the settings show both switches at work, and closing the last window ends it all", async () => {
  await using program = await startProgram({ settings: { roomListener: { enabled: false } } });
  const page = await program.page("main");
  await switchListenerOn(program, page);
  await page.getByRole("button", { name: "Settings" }).click();
  const settings = await program.page("settings");
  const desktop = await program.desktop();

  await settings.getByText("Microphone (Salle de soins, côté fenêtre) is at 100%.").waitFor();
  // Turning the volume down to 40 must be noticed and undone, which the page counts as one
  // correction.
  await desktop.changeMicrophone({ volumePercent: 40 });
  await settings.getByText("Corrected once so far.").waitFor();
  await settings.getByText("Listening now.").waitFor();
  await settings.getByLabel("Keep the microphone turned up").uncheck();
  await settings.getByText("Off.", { exact: true }).waitFor();
  await settings.getByLabel("Keep the microphone turned up").check();
  await settings.getByText("is at 100%.").waitFor();

  await program.order({ close: "main" });
  await program.until("the main window to close", async () => (await program.desk()).windows.length === 1);
  // The settings window alone keeps the program and its hidden listener alive; closing it ends
  // both.
  expect((await program.desk()).backstage).toHaveLength(1);
  await program.order({ close: "settings" });
  expect(await program.ended()).toBe(0);
  await program.until("its children to end", async () => program.leftRunning().length === 0);
});

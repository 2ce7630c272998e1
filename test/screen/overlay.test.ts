/*
 * Follows the full-screen overlay that covers the display while the engine works in the practice
 * software. Readings and bookings start from the main page's own buttons; a simulated person then
 * moves the mouse, presses Esc or loses a display. The tests check that the overlay never gets in
 * the person's way, that Esc still reaches the run after a crash, and that a finished pane gives
 * way to the next run.
 */
import { isDeepStrictEqual } from "node:util";
import type { Page } from "playwright-core";
import { expect, test } from "vitest";
import { type EngineWishes, letGo, wish } from "../../dev/practice/engine/wishes.ts";
import { crash, type Program, startProgram } from "../program.ts";
import { shows } from "../steps/tasks.ts";
import { sitDown } from "../support/personAtDesk.ts";

const hasOverlay = async (program: Program) => (await program.desk()).windows.some(({ name }) => name === "overlay");

/**
 * Returns as soon as the button is pressed, with the run still going. The wishes are written
 * first, so that the engine finds them when it starts.
 */
async function readTodaysPatients(program: Program, wishes: EngineWishes): Promise<Page> {
  const desktop = await program.desktop();
  await desktop.openWindow({ title: "Open Dental {Admin}", exe: "OpenDental.exe" });
  wish(program.webApp.engineHome, wishes);
  const page = await program.page("main");
  await page.getByLabel("Practice software").selectOption("open-dental-cua");
  await page.getByRole("button", { name: "Read today's patients" }).click();
  return page;
}

test("a run on screen rests for the person, ends at their Esc and leaves the overlay to the next", async () => {
  await using person = await sitDown();
  await using program = await startProgram({ env: { DISPLAY: person.display } });
  const page = await readTodaysPatients(program, { paceMs: 5, holdsAt: "Read Owen" });

  const overlay = await program.page("overlay");
  await program.said(/\[practice\] holding/);
  await shows(overlay, "Amélie Tremblay is next.");
  await program.until("the overlay on screen", async () => (await program.window("overlay")).visible);
  // It covers the whole display above everything else, so clicks must pass through it and it must
  // not take the focus, or nobody could work beneath it.
  expect(await program.window("overlay")).toMatchObject({
    bounds: { x: 0, y: 0, width: 1920, height: 1080 },
    onTop: "screen-saver",
    clickThrough: true,
    hiddenFromCapture: true,
    focusable: false,
  });

  // The engine's own clicks are nobody's, so the person keeps moving until it rests.
  await program.until("the pause", async () => {
    person.does("mousemove_relative", "20", "0");
    return (
      program.output.includes("[agentic] paused") && overlay.getByText("Paused while you use the computer").isVisible()
    );
  });
  // The monitor reports three quiet seconds first, and only then does the engine go on. The s flag
  // lets the pattern run across the lines between.
  await program.said(/\[monitor\] resumed after=3000ms by=move\n.*\[agentic\] resumed/s);
  await overlay.getByText("Corvane is working with your PMS").waitFor();

  // Esc is pressed again at each look until no engine is left.
  await program.until("the stop", async () => {
    person.does("key", "Escape");
    return program.engines().length === 0;
  });
  await overlay.getByText("You stopped this run").waitFor();
  await page.getByText("A run was stopped").waitFor();

  // The failed reading still waits for an answer, until somebody else needs the overlay.
  await page.getByRole("textbox", { name: "Patient" }).fill("Owen Whitford");
  await page.getByRole("textbox", { name: "Day", exact: true }).fill("2030-01-07");
  wish(program.webApp.engineHome, { paceMs: 5, holdsAt: "" });
  await page.getByRole("button", { name: "Book" }).click();
  // The page learns of the failed reading only now, when the booking claims the overlay.
  await page.getByText("Chart sync stopped").waitFor();
  await overlay.getByText("Corvane is working with your PMS").waitFor();
  letGo(program.webApp.engineHome);
  // Unlike the stopped reading, a booking that succeeds leaves no pane to answer, so the overlay
  // closes by itself.
  await program.until("the end of the booking", async () => !(await hasOverlay(program)));
  expect(await program.quit()).toBe(0);
  expect(program.leftRunning()).toEqual([]);
});

test("a run can be stopped after its overlay has crashed, and its last pane stays on a display that is there", async () => {
  await using person = await sitDown();
  await using program = await startProgram({ env: { DISPLAY: person.display } });
  await readTodaysPatients(program, { trouble: "hangs" });
  const overlay = await program.page("overlay");
  await program.until("the engine", async () => program.engines().length > 0);
  // Makes the overlay take clicks just before it crashes. The one that replaces it must start
  // click-through again, or it would block the whole display.
  await overlay.evaluate(() => window.corvaneTarnel?.setOverlayMouseInteractive(true));
  expect((await program.window("overlay")).clickThrough).toBe(false);
  await crash(overlay);
  const next = await program.page("overlay-2");
  await next.getByText("Corvane is working with your PMS").waitFor();
  await program.until("the next overlay", async () => (await program.window("overlay-2")).visible);
  expect((await program.window("overlay-2")).clickThrough).toBe(true);

  person.does("key", "Escape");
  await next.getByText("You stopped this run").waitFor();
  const laptop = { x: 0, y: 0, width: 1280, height: 720 };
  // The display shrinks from under the pane, which must move to the 1280 by 720 that remain.
  await program.order({ displays: [{ bounds: laptop }] });
  await program.until("its place on the display that is left", async () => {
    // Compared by value, since the bounds are a new object at each look and === would never hold.
    return isDeepStrictEqual((await program.window("overlay-2")).bounds, laptop);
  });
});

/*
 * Drives the small cards that stand beside the main window: the live call, the agent's strip on
 * it, the running recording and the silence warning. Each test causes an event from the main page,
 * acts on the card with the desk's mouse or keyboard, and checks what the page was told. Named
 * holds keep a card or pane from leaving until the test has read it, and a release lets it go.
 * Crashes and reloads check that a card neither gets lost nor outstays what it shows.
 */
import { expect, test } from "vitest";
import { wish } from "../../dev/practice/engine/wishes.ts";
import { crash, openArea, type Program, refusal, startProgram } from "../program.ts";
import { tellCall } from "../steps/visit.ts";
import { everythingIsBack, holdTimersOf } from "../support/onScreen.ts";
import { sitDown } from "../support/personAtDesk.ts";

/**
 * A point near the left edge of the desk. Moving there takes the pointer off a card, and pressing
 * there takes the focus from the main window.
 */
const BESIDE_OUR_WINDOWS = { x: 4, y: 500 };

const isOpen = async (program: Program, name: string) => (await program.desk()).windows.some((w) => w.name === name);
const goes = (program: Program, name: string) =>
  program.until(`${name} to go`, async () => !(await isOpen(program, name)));

/** With the desk's mouse, which reaches a window only where that takes clicks. */
async function press(program: Program, name: string, label: string): Promise<void> {
  // A name is otherwise matched as a part of the label, so "End" would also find "End
  // appointment".
  const button = (await program.page(name)).getByRole("button", { name: label, exact: true });
  await program.until(`${name} on screen`, async () => (await program.window(name)).visible);
  // A trial click runs Playwright's checks without clicking: it waits until the button is visible,
  // enabled and no longer moving, so the box measured below is its resting place.
  await button.click({ trial: true });
  const { bounds } = await program.window(name);
  const { x = 0, y = 0, width = 0, height = 0 } = (await button.boundingBox()) ?? {};
  await program.order({ move: BESIDE_OUR_WINDOWS });
  // The button's box is relative to its page, so the window's position is added. A window at x
  // 1500 with a 100 wide button at 20 is pressed at 1500 + 20 + 50 = 1570.
  await program.order({ press: { x: bounds.x + x + width / 2, y: bounds.y + y + height / 2 } });
}

test("a call opens its card, grows, is taken over and ends; one whose page is gone ends too, and keeps nothing open", async () => {
  await using program = await startProgram();
  const page = await program.page("main");
  await openArea(page, "Visit");
  await program.hold("ended call");
  // The call is told beat by beat from here: two beats bring it to the greeting, and a third,
  // after the take-over, to its end.
  const nextBeat = await holdTimersOf(page);
  await page.getByRole("button", { name: "A call comes in" }).click();
  await nextBeat();
  await nextBeat();
  const card = await program.page("liveCall");
  await card.getByText("Good morning, this is the front desk. How can I help?").waitFor();
  // The card must open without taking the focus from the person's work.
  expect((await program.window("main")).focused).toBe(true);
  // The bridge looks at who is calling: the main page may neither take over a call nor copy a
  // snippet, as those belong to other windows.
  await expect(page.evaluate(() => window.corvaneTarnel.takeOverLiveCall())).rejects.toThrow(
    "not the live-call overlay",
  );
  await expect(page.evaluate(() => window.corvaneTarnel.copySnippet())).rejects.toThrow(
    "Refused snippet:copy: caller is not the snippet window",
  );

  await press(program, "liveCall", "Take over call");
  // A second take-over, right after the pressed one. The count of 1 below shows that the page is
  // told only once.
  await card.evaluate(() => window.corvaneTarnel.takeOverLiveCall());
  await page.getByText("Somebody asked to take the call over").first().waitFor();
  await nextBeat();
  await card.getByRole("heading", { name: "Call ended" }).waitFor();
  expect(await page.getByText("Somebody asked to take the call over").count()).toBe(1);
  // The press left the pointer on the card, so it is moved away before the hold is released.
  await program.order({ move: BESIDE_OUR_WINDOWS });
  await program.release("ended call");
  await goes(program, "liveCall");

  await program.hold("ended call");
  await tellCall(page);
  const next = await program.page("liveCall");
  await next.getByText("Maya Okafor", { exact: true }).waitFor();
  // The reload takes away the page that was telling the call. No ending comes from it, so the card
  // has to end by itself.
  await page.reload();
  await next.getByRole("heading", { name: "Call ended" }).waitFor();
  // A new call may come while the ended card is still held. It has to show as a live one again, in
  // the same window: the page in "next" is used further down.
  await tellCall(page);
  await (await program.page("liveCall")).getByRole("button", { name: "Take over call" }).waitFor();

  // The program outlives its main window as long as the ended call's card is up, and exits with 0
  // once that has gone.
  await program.order({ close: "main" });
  await next.getByRole("heading", { name: "Call ended" }).waitFor();
  const { x, y, width, height } = (await program.window("liveCall")).bounds;
  await program.order({ move: { x: x + width / 2, y: y + height / 2 } });
  await program.order({ move: BESIDE_OUR_WINDOWS });
  await program.release("ended call");
  expect(await program.ended()).toBe(0);
});

test("today's patients are read on the call's strip, without an overlay, until Esc", async () => {
  await using person = await sitDown();
  // The person's keys reach the program only if both share one display.
  await using program = await startProgram({ env: { DISPLAY: person.display } });
  await (await program.desktop()).openWindow({ title: "Open Dental {Admin}", exe: "OpenDental.exe" });
  // An engine that hangs keeps the run going until Esc stops it.
  wish(program.webApp.engineHome, { trouble: "hangs" });
  const page = await program.page("main");
  await tellCall(page);
  await page.getByLabel("Practice software").selectOption("open-dental-cua");
  await page.getByRole("button", { name: "Read today's patients" }).click();
  const card = await program.page("liveCall");
  await card.locator("#agent-strip.running").waitFor();
  await program.until("the engine", async () => program.engines().length > 0);
  const shown = (await program.desk()).windows.map(({ name }) => name);
  expect([shown.includes("overlay"), (await program.window("liveCall")).visible]).toEqual([false, true]);

  await program.hold("unanswered pane");
  person.does("key", "Escape");
  await card.getByText("Chart sync stopped").waitFor();
  await page.getByText("A run was stopped").waitFor();
  // The main window comes back while the notice of the stop is still held on the strip, so neither
  // waits for the other.
  await program.until("our window", async () => (await program.window("main")).visible);
  expect(await card.getByText("Chart sync stopped").isVisible()).toBe(true);
  await program.release("unanswered pane");
  await card.locator("#agent-strip").waitFor({ state: "hidden" });
});

test("a run on the call's strip gets its card back after a crash, and is stopped after a second", async () => {
  await using program = await startProgram();
  wish(program.webApp.engineHome, { trouble: "hangs" });
  const page = await program.page("main");
  await tellCall(page);
  const card = await program.page("liveCall");
  // Not awaited here, because the call is refused only after the second crash. The refusal's text
  // is read then.
  const ending = refusal(page, () => window.corvaneTarnel.listPatients("open-dental-cua"));
  await program.until("the engine", async () => program.engines().length > 0);

  // The new card has the same name as the crashed one, so only the target's id tells them apart.
  const { targetId } = await program.window("liveCall");
  await crash(card);
  await program.until("a new card", async () => (await program.window("liveCall")).targetId !== targetId);
  const next = await program.page("liveCall");
  await next.locator("#agent-strip.running").waitFor();
  // The first crash costs only the card: the same run goes on, without a second engine beside it.
  expect(program.engines()).toHaveLength(1);

  // After a second crash nothing shows the agent's work, so the run is refused and its engine
  // ended.
  await crash(next);
  expect(await ending).toContain("couldn't show the agent's work on screen");
  expect(program.engines()).toEqual([]);
  await everythingIsBack(program);
});

test("a recording shows once our window is left, and is ended from its card", async () => {
  await using program = await startProgram({ holding: ["recording's card"] });
  const page = await program.page("main");
  await openArea(page, "Visit");
  await page.getByRole("button", { name: "Record a visit" }).click();
  // With the main window in front there is no card, and an update says so. The press beside our
  // windows brings it up.
  expect(await page.evaluate(() => window.corvaneTarnel.scribeHud.update({}))).toEqual({ shown: false });
  await program.order({ press: BESIDE_OUR_WINDOWS });
  const overlay = await program.page("overlay");
  await overlay.getByText("Owen Whitford").waitFor();
  // The promise settles with the first level that arrives. Above 0 means that sound really comes
  // in.
  const level = await overlay.evaluate(() => new Promise((heard) => window.corvaneTarnel.onScribeLevel(heard)));
  expect(level).toBeGreaterThan(0);
  await press(program, "overlay", "End");
  await page.getByText("End was pressed on the recording's card").waitFor();
  await goes(program, "overlay");
});

test("the silence warning tells the page each choice, and its time-out", async () => {
  await using program = await startProgram({ holding: ["question card"] });
  const page = await program.page("main");
  await openArea(page, "Visit");
  // The keys are the words the page is told, the values the labels on the buttons.
  const choices = {
    dismiss: "Keep transcribing",
    end: "End appointment",
    end_and_new: "End and start a new appointment",
  };
  for (const [choice, label] of Object.entries(choices)) {
    await page.getByRole("button", { name: "The room goes silent" }).click();
    await (await program.page("overlay")).getByRole("heading", { name: "No audio detected" }).waitFor();
    await press(program, "overlay", label);
    // Without the closing $, "end" would also match "end_and_new".
    await page.getByText(new RegExp(`Silence warning: ${choice}$`)).waitFor();
    await goes(program, "overlay");
  }
  await program.release("question card");
  // Nobody answers this one, so it runs out after half a second.
  await page.evaluate(() =>
    window.corvaneTarnel.showSilenceWarning({ appointmentId: "v", endsAtMs: Date.now() + 500 }),
  );
  await page.getByText("Silence warning: timeout").waitFor();
  // Three choices and one time-out make four, so no answer was told twice.
  expect(await page.getByText("Silence warning:").count()).toBe(4);
});

// What tests of runs on screen do and look for, whatever the run.
import { readdirSync } from "node:fs";
import { join } from "node:path";
import type { Page } from "playwright-core";
import type { InputEvent } from "../../src/main/platform/contract.ts";
import type { Program } from "../program.ts";

/**
 * The person does this until the agent heeds it: while the agent's own hand is on the mouse, nobody else's counts.
 */
export async function actUntil(
  program: Program,
  event: InputEvent,
  heeded: () => Promise<boolean> | boolean,
): Promise<void> {
  const desktop = await program.desktop();
  await program.until("the agent to heed the person", async () => {
    await desktop.personActs(event);
    return heeded();
  });
}

/** For a page that goes on by itself: from now on its waits of a second or more end only by the answer, all at once. */
export async function holdTimersOf(page: Page): Promise<() => Promise<void>> {
  const moveOn = await page.evaluateHandle(() => {
    const { setTimeout: set, clearTimeout: clear } = window;
    const waiting = new Map<unknown, () => void>();
    Object.assign(window, {
      setTimeout(work: () => void, ms = 0) {
        const timer = set(ms < 1000 ? work : () => {}, ms);
        if (ms >= 1000) waiting.set(timer, work);
        return timer;
      },
      clearTimeout: (timer: number) => waiting.delete(timer) || clear(timer),
    });
    return () => {
      for (const [timer, work] of [...waiting]) if (waiting.delete(timer)) work();
    };
  });
  return () => moveOn.evaluate((call) => call());
}

export function press(page: Page, button: string): Promise<void> {
  return page.getByRole("button", { name: button, exact: true }).click();
}

/** A card that goes with the press may be gone before the press is through. What follows shows that it was heard. */
export async function pressLast(card: Page, button: string): Promise<void> {
  await card.getByRole("button", { name: button, exact: true }).waitFor();
  await press(card, button).catch((error) => card.isClosed() || Promise.reject(error));
}

/** Presses a button under "Make things go wrong". It rests until the practice has taken the wish. */
export async function makeTrouble(page: Page, button: string): Promise<void> {
  await press(page, button);
  await page.getByRole("button", { name: button, exact: true }).click({ trial: true });
}

/** Takes a failure's pane down. */
export async function dismissPane(program: Program): Promise<void> {
  await pressLast(await program.page("overlay"), "Dismiss");
  await everythingIsBack(program);
}

/** The person has the screen again, and nothing of the patients lies about. */
export async function everythingIsBack(program: Program): Promise<void> {
  await program.until("the overlay to close", async () => {
    const { windows } = await program.desk();
    return windows.length === 1 && windows[0]?.visible;
  });
  // A verdict may still be on its way to the engine.
  const sideFiles = join(program.home, "temp", "corvane-od-charts");
  await program.until("the run's files to go", async () => readdirSync(sideFiles).length === 0);
}

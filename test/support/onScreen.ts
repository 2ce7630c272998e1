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

/** For words that stay a moment only: the page itself keeps watch, from now on. `shown` comes once they have been seen. */
export async function watchFor(page: Page, words: string, timeout?: number): Promise<{ shown: Promise<unknown> }> {
  const shown = page.waitForEvent("console", { predicate: (message) => message.text().includes(words), timeout });
  await page.evaluate(() => {
    // biome-ignore lint/performance/useDomNodeTextContent: only what is shown counts
    const watch = new MutationObserver(() => console.info(document.body.innerText));
    watch.observe(document.body, { subtree: true, childList: true, attributes: true });
  });
  return { shown };
}

export function press(page: Page, button: string): Promise<void> {
  return page.getByRole("button", { name: button, exact: true }).click();
}

/** A card that goes with the press may be gone before the press is through. What follows shows that it was heard. */
export async function pressLast(card: Page, button: string): Promise<void> {
  await press(card, button).catch((error) => card.isClosed() || Promise.reject(error));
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

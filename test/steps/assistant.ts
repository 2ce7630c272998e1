// A clinician talks to the assistant, and decides on what it wants to change.
import type { Locator, Page } from "playwright-core";
import type { Reply } from "../../dev/practice/webApp/routes/model/reply.ts";
import type { Database } from "../../src/main/adapters/openDental/connection/database.ts";
import type { Program } from "../program.ts";
import { press } from "../support/onScreen.ts";

/** Amélie Tremblay's, in two weeks. */
const CROWN_SEATING = 215;

export async function typeQuestion(page: Page, question: string): Promise<void> {
  await page.getByRole("textbox", { name: "Your question" }).fill(question);
  await press(page, "Ask");
}

export function chatShows(page: Page, words: string): Promise<void> {
  return page.locator(".chat:visible").getByText(words).last().waitFor();
}

export function cardInChat(page: Page): Locator {
  return page.locator(".chat article");
}

/** Waits until a change is asked about in the chat and on screen, and answers the overlay's page. */
export async function approvalOnOverlay(program: Program, page: Page): Promise<Page> {
  await cardInChat(page).waitFor();
  const overlay = await program.page("overlay");
  await overlay.getByText("Approve this change?").waitFor();
  await program.until("the card on screen", async () => (await program.window("overlay")).visible);
  return overlay;
}

/** For the model's script. */
export function moveCrownSeating(to: string): Reply {
  return { calls: [["reschedule_appointment", { appointment_external_id: `${CROWN_SEATING}`, new_starts_at: to }]] };
}

export async function startOfCrownSeating(practice: Database): Promise<unknown> {
  const [visit] = await practice.runAsGiven(`SELECT AptDateTime FROM appointment WHERE AptNum = ${CROWN_SEATING}`);
  return visit?.AptDateTime;
}

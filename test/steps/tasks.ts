// A person gives the agent a task, and has a say in it on the overlay.
import type { Page } from "playwright-core";
import type { PageTaskId } from "../../dev/practice/webApp/page/areas/tasks/taskList.ts";
import { openArea, type Program } from "../program.ts";

/** Answers the web app's page at its tasks, with Open Dental worked on screen. */
export async function openTasksOnScreen(program: Program): Promise<Page> {
  const page = await program.page("main");
  await page.getByLabel("Practice software").selectOption("open-dental-cua");
  await openArea(page, "Tasks");
  return page;
}

/** With what the page's form holds at first. */
export async function askForTask(page: Page, taskId: PageTaskId): Promise<void> {
  await openArea(page, "Tasks");
  await page.locator("#task-choice").selectOption(taskId);
  await page.getByRole("button", { name: "Run the task" }).click();
}

/** The overlay keeps its other panes in the page, hidden. */
export function shows(overlay: Page, words: string): Promise<void> {
  return overlay.getByText(words).locator("visible=true").first().waitFor();
}

import type { WebContents } from "electron";
import { every, within } from "../base/time/timing.ts";
import { whenDocumentGoes } from "./crashedPage.ts";
import { askInPage } from "./pageLoad.ts";

const LONGEST_LEAVING_MS = 30_000;
const MUST_STAY_EVERY_MS = 100;

/** The latest attempt that each page may still refuse. */
const leaving = new WeakMap<WebContents, unknown>();

/**
 * Takes a page away while nobody is there to be asked. False when the page refuses, hasn't gone in good time, or
 * `mustStay` before it has: it then stays as it is.
 */
export async function leaveUnattended(
  page: WebContents,
  attempt: () => void,
  mustStay = () => false,
): Promise<boolean> {
  const outcome = Promise.withResolvers<boolean | "called off">();
  const left = () => outcome.resolve(true);
  const failed = (_event: unknown, _code: number, _reason: string, _address: string, isMainFrame: boolean) =>
    isMainFrame && left();
  const refused = () => outcome.resolve(false);
  const stopWatching = whenDocumentGoes(page, left);
  const forget = () => leaving.get(page) === outcome && leaving.delete(page);
  page.on("did-fail-load", failed).on("will-prevent-unload", refused);
  leaving.set(page, outcome);
  const stopAsking = every(MUST_STAY_EVERY_MS, () => mustStay() && outcome.resolve("called off"));
  let isCalledOff = false;
  try {
    attempt();
    const hasLeft = await within(outcome.promise, LONGEST_LEAVING_MS, "called off");
    if (typeof hasLeft === "boolean") return hasLeft;
    // Or it would go whenever it wakes or its server answers, whatever it holds by then. A refusal may still come late.
    page.stop();
    askInPage(page, "0").then(forget, forget);
    isCalledOff = true;
    return false;
  } finally {
    if (!isCalledOff) forget();
    page.off("did-fail-load", failed).off("will-prevent-unload", refused);
    stopWatching();
    stopAsking();
  }
}

export function isLeavingUnattended(page: WebContents): boolean {
  return leaving.has(page);
}

import type { WebContents } from "electron";
import { doneWithin } from "../base/timing.ts";
import { whenDocumentGoes } from "./crashedPage.ts";

const LONGEST_LEAVING_MS = 30_000;

/** The latest attempt that each page may still refuse. */
const leaving = new WeakMap<WebContents, unknown>();

/**
 * Takes a page away while nobody is there to be asked. False when the page refuses, or hasn't gone in good time: it then
 * stays as it is.
 */
export async function leaveUnattended(page: WebContents, attempt: () => void): Promise<boolean> {
  const outcome = Promise.withResolvers<boolean>();
  const left = () => outcome.resolve(true);
  const refused = () => outcome.resolve(false);
  const stopWatching = whenDocumentGoes(page, left);
  const forget = () => leaving.get(page) === outcome && leaving.delete(page);
  page.on("did-fail-load", left).on("will-prevent-unload", refused);
  leaving.set(page, outcome);
  let isCalledOff = false;
  try {
    attempt();
    if (await doneWithin(outcome.promise, LONGEST_LEAVING_MS)) return await outcome.promise;
    // A page that hangs would go whenever it wakes, whatever it holds by then. Its refusal may still come that late.
    page.stop();
    page.executeJavaScript("0").then(forget, forget);
    isCalledOff = true;
    return false;
  } finally {
    if (!isCalledOff) forget();
    page.off("did-fail-load", left).off("will-prevent-unload", refused);
    stopWatching();
  }
}

export function isLeavingUnattended(page: WebContents): boolean {
  return leaving.has(page);
}

import type { WebContents } from "electron";
import { withTimeout } from "../base/timing.ts";
import { whenDocumentGoes } from "./crashedPage.ts";

/** A page that hasn't refused after this long is on its way. */
const LONGEST_LEAVING_MS = 30_000;

const leaving = new WeakSet<WebContents>();

/** Takes a page away while nobody is there to be asked. False when the page refuses: it then stays as it is. */
export async function leaveUnattended(page: WebContents, attempt: () => void): Promise<boolean> {
  const outcome = Promise.withResolvers<boolean>();
  const left = () => outcome.resolve(true);
  const refused = () => outcome.resolve(false);
  const stopWatching = whenDocumentGoes(page, left);
  page.on("did-fail-load", left).on("will-prevent-unload", refused);
  leaving.add(page);
  try {
    attempt();
    return await withTimeout(outcome.promise, LONGEST_LEAVING_MS, "no word").catch(() => true);
  } finally {
    leaving.delete(page);
    page.off("did-fail-load", left).off("will-prevent-unload", refused);
    stopWatching();
  }
}

export function isLeavingUnattended(page: WebContents): boolean {
  return leaving.has(page);
}

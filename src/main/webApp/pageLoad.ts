// When a page is there to hear events, and what waits until then.
import type { WebContents } from "electron";
import { whenDocumentGoes } from "./crashedPage.ts";

/** A page whose scripts have run for this long may wait for ever, for a picture that never arrives. */
const LONGEST_PICTURE_WAIT_MS = 5000;

/** Pages that still load, and only pictures. */
const lackingPictures = new WeakSet<WebContents>();
/** In the order in which it was asked for. */
const waiting = new WeakMap<WebContents, (() => void)[]>();

export function isThere(page: WebContents): boolean {
  return !page.isCrashed() && (!page.isLoadingMainFrame() || lackingPictures.has(page));
}

/** What a script answers in the page, also while one that lacks a picture still loads: the page's own call waits for that. */
export async function askInPage(page: WebContents, script: string): Promise<unknown> {
  return page.mainFrame.executeJavaScript(script);
}

/** Calls at once, or when the page is there. */
export function whenThere(page: WebContents, call: () => void): void {
  const calls = waiting.get(page) ?? [];
  if (isThere(page)) {
    // A frame that never arrives holds back "did-stop-loading".
    release(page);
    call();
  } else if (calls.push(call) === 1) {
    waiting.set(page, calls);
    // "did-finish-load" may be over while the page still counts as loading.
    page.once("did-stop-loading", () => release(page));
  }
}

/** From the page's opening on. */
export function watchLoad(page: WebContents): void {
  let timer: NodeJS.Timeout | undefined;
  const startOver = () => {
    clearTimeout(timer);
    lackingPictures.delete(page);
  };
  page.on("dom-ready", () => {
    timer = setTimeout(() => {
      if (page.isLoadingMainFrame()) lackingPictures.add(page);
      if (isThere(page)) release(page);
    }, LONGEST_PICTURE_WAIT_MS).unref();
  });
  page.on("did-stop-loading", startOver);
  whenDocumentGoes(page, startOver);
}

function release(page: WebContents): void {
  const calls = waiting.get(page) ?? [];
  waiting.delete(page);
  for (const call of calls) call();
}

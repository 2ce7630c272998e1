/**
 * A page that isn't finished refuses to go. Electron needs our answer to that at once, and a box that blocks until the
 * person has decided would stop Esc and the pause of a run too. So the refusal stands, the person is asked, and on
 * "Leave" what was refused is done again.
 */
import { type BrowserWindow, dialog, type WebContents } from "electron";
import { IPC } from "../../shared/channels/index.ts";
import { sendTo } from "../webApp/broadcast.ts";
import { isLeavingUnattended } from "../webApp/unattended.ts";

/** How long a "Leave" holds for the attempt that follows it. */
const LEAVE_HOLDS_MS = 10_000;

/** What the program last did to take a page away. Electron doesn't tell what a page has refused. */
const attempts = new WeakMap<WebContents, () => void>();
const stayListeners = new Set<() => void>();

/** Does something that takes a page away, in such a way that it can be done again after the question. */
export function leavePage(page: WebContents, attempt: () => void): void {
  attempts.set(page, attempt);
  attempt();
}

export function navigate(page: WebContents | undefined, where: "back" | "forward" | "reload"): void {
  if (!page) return;
  const history = page.navigationHistory;
  if (where === "reload") leavePage(page, () => page.reload());
  else if (where === "back" && history.canGoBack()) leavePage(page, () => history.goBack());
  else if (where === "forward" && history.canGoForward()) leavePage(page, () => history.goForward());
}

export function whenPersonStays(listener: () => void): void {
  stayListeners.add(listener);
}

/** Without this, Electron lets the page keep its window without a word to the person. */
export function askBeforeLeaving(window: BrowserWindow): void {
  const page = window.webContents;
  let mayLeaveUntil = 0;
  /** Set while the question is open; its answer goes for the latest refusal. */
  let refused: (() => void) | null = null;

  window.on("close", () => attempts.set(page, () => window.close()));
  page.on("did-navigate-in-page", () => attempts.delete(page));
  page.on("did-navigate", () => {
    attempts.delete(page);
    mayLeaveUntil = 0;
  });

  page.on("will-prevent-unload", async (event) => {
    if (isLeavingUnattended(page)) return;
    // What the program didn't begin, the page itself did.
    const attempt = attempts.get(page) ?? (() => sendTo(window, IPC.EVENT_LEAVE_ANYWAY, undefined));
    attempts.delete(page);
    if (performance.now() < mayLeaveUntil) {
      mayLeaveUntil = 0;
      return event.preventDefault();
    }
    const isAsked = refused !== null;
    refused = attempt;
    if (isAsked) return;
    const leaves = await leavesAnyway(window);
    const again = refused;
    refused = null;
    if (window.isDestroyed()) return;
    if (!leaves) {
      for (const listener of stayListeners) listener();
      return;
    }
    mayLeaveUntil = performance.now() + LEAVE_HOLDS_MS;
    again();
  });
}

async function leavesAnyway(window: BrowserWindow): Promise<boolean> {
  const { response } = await dialog.showMessageBox(window, {
    type: "question",
    message: "Leave this page? It isn't finished.",
    detail: "What it has not saved yet is lost, also a recording that still runs.",
    buttons: ["Leave", "Stay"],
    defaultId: 1,
    cancelId: 1,
  });
  return response === 0;
}

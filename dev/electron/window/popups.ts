import type { Browser } from "../chromium/browser.ts";
import { pageOfFrame } from "../network/requests.ts";
import { BrowserWindow } from "./BrowserWindow.ts";
import type { WebContents } from "./WebContents.ts";

/** Chromium tells of a new title through the browser's own line. */
export function watchTitles({ line }: Browser): void {
  line.on("Target.targetInfoChanged", ({ targetInfo: { targetId, title, url } }) => {
    // Chromium names a page without a title by its address.
    if (url.endsWith(title)) return;
    pageOf(targetId)?.navigationHistory.retitle(title);
  });
}

/** Windows that pages open by themselves: the program decides before anything in them runs. */
export function watchPopups({ line, lineTo }: Browser): void {
  line.on("Target.attachedToTarget", ({ targetInfo: { targetId, openerId } }) => {
    const opener = pageOf(openerId);
    if (!opener) return;
    const wish = opener.wishes.shift();
    const facts = {
      url: wish?.url ?? "about:blank",
      frameName: wish?.windowName === "_blank" ? "" : (wish?.windowName ?? ""),
      features: wish?.windowFeatures.join(",") ?? "",
      disposition: "new-window" as const,
      referrer: { url: opener.getURL(), policy: "default" as const },
    };
    const answer = opener.openHandler(facts);
    if (answer.action === "deny") {
      // The opener stands still until its popup runs; that goes nowhere before it is closed.
      pageOfFrame.set(targetId, { mayNavigate: () => false });
      const popup = lineTo(targetId);
      popup.once("gone", () => pageOfFrame.delete(targetId));
      popup.send("Runtime.runIfWaitingForDebugger").catch(() => {});
      line.send("Target.closeTarget", { targetId }).catch(() => {});
      return;
    }
    const window = new BrowserWindow(answer.overrideBrowserWindowOptions, { line: lineTo(targetId), targetId });
    window.nameAfter(facts.url);
  });
}

function pageOf(targetId: string | undefined): WebContents | undefined {
  return BrowserWindow.getAllWindows().find(({ webContents }) => webContents.targetId === targetId)?.webContents;
}

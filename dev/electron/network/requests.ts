import type { Browser } from "../chromium/browser.ts";
import type { Protocol } from "../chromium/protocol.ts";
import { fromBrowser } from "./ownSchemes.ts";
import { type Session, session } from "./Session.ts";

/** What the road of a request needs of the page that made it. */
export interface Requester {
  readonly session?: Session;
  /** Whether the frame may go there. */
  mayNavigate(address: string, frame: string, redirected: boolean): boolean;
}

/** The page that each frame belongs to. */
export const pageOfFrame = new Map<string, Requester>();

/** Leads every request of the browser past the program's hooks, as Electron's network does. */
export async function watchRequests({ line }: Browser): Promise<void> {
  line.on("Fetch.requestPaused", (paused) => {
    lead(paused).catch((error: Error) => {
      // A request whose page has just closed is nobody's any more.
      if (!/Invalid InterceptionId|browser has ended/.test(error.message)) console.error(paused.request.url, error);
      refuse(paused.requestId, "Failed").catch(() => {});
    });
  });
  await line.send("Fetch.enable", { patterns: [{ urlPattern: "*" }] });

  async function lead(paused: Protocol.Fetch.requestPausedPayload): Promise<void> {
    const { requestId, request, resourceType, frameId, redirectedRequestId } = paused;
    const page = pageOfFrame.get(frameId);
    const rules = page?.session ?? session.defaultSession;
    const url = fromBrowser(request.url);
    // Electron's windows have no place for an icon, and never ask for it.
    if (resourceType === "Other" && url.endsWith("/favicon.ico")) return refuse(requestId, "Aborted");
    if (resourceType === "Document" && page) {
      if (!page.mayNavigate(url, frameId, redirectedRequestId !== undefined)) return refuse(requestId, "Aborted");
      await rules.settlePermissions(page as unknown as Electron.WebContents, url);
    }
    if (url !== request.url) return serve(requestId, await rules.protocol.serve(url));
    const headers = await rules.webRequest.headersFor(url, request.headers);
    await line.send("Fetch.continueRequest", { requestId, headers: entries(headers) });
  }

  async function serve(requestId: string, response: Response): Promise<void> {
    if (response.type === "error") return refuse(requestId, "Failed");
    await line.send("Fetch.fulfillRequest", {
      requestId,
      responseCode: response.status,
      responseHeaders: entries(Object.fromEntries(response.headers)),
      body: Buffer.from(await response.arrayBuffer()).toString("base64"),
    });
  }

  async function refuse(requestId: string, errorReason: Protocol.Network.ErrorReason): Promise<void> {
    await line.send("Fetch.failRequest", { requestId, errorReason });
  }
}

function entries(headers: Record<string, string | string[]>): Protocol.Fetch.HeaderEntry[] {
  return Object.entries(headers).flatMap(([name, values]) => [values].flat().map((value) => ({ name, value })));
}

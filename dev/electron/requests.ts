import type { Browser } from "./chromium/browser.ts";
import type { Protocol } from "./chromium/protocol.ts";
import { fromBrowser } from "./ownSchemes.ts";
import type { Session } from "./Session.ts";

type Paused = Protocol.Fetch.requestPausedPayload;
type HeaderEntry = Protocol.Fetch.HeaderEntry;

/** What the road of a request needs of the page that made it. */
export interface Requester {
  session: Session;
  /** Whether the frame may go there. */
  mayNavigate(address: string, frame: string, redirected: boolean): boolean;
}

/** The page that each frame belongs to. */
export const pageOfFrame = new Map<string, Requester>();

/** Leads every request of the browser past the program's hooks, as Electron's network does. */
export async function watchRequests({ line }: Browser, defaultSession: Session): Promise<void> {
  line.on("Fetch.requestPaused", (paused) => {
    lead(paused).catch((error: Error) => {
      // A request whose page has just closed is nobody's any more.
      if (!/Invalid InterceptionId|browser has ended/.test(error.message)) console.error(paused.request.url, error);
      line.send("Fetch.failRequest", { requestId: paused.requestId, errorReason: "Failed" }).catch(() => {});
    });
  });
  await line.send("Fetch.enable", { patterns: [{ urlPattern: "*" }] });

  async function lead(paused: Paused): Promise<void> {
    const page = pageOfFrame.get(paused.frameId);
    const session = page?.session ?? defaultSession;
    if (paused.responseStatusCode !== undefined || paused.responseErrorReason) return answered(paused, session);

    const { requestId, request, resourceType } = paused;
    const url = fromBrowser(request.url);
    const redirected = paused.redirectedRequestId !== undefined;
    if (resourceType === "Other" && url.endsWith("/favicon.ico")) {
      // Electron's windows have no place for it, and never ask.
      await line.send("Fetch.failRequest", { requestId, errorReason: "Aborted" });
      return;
    }
    if (resourceType === "Document" && page && !page.mayNavigate(url, paused.frameId, redirected)) {
      await line.send("Fetch.failRequest", { requestId, errorReason: "Aborted" });
      return;
    }
    if (resourceType === "Document" && page) {
      await session.settlePermissions(page as unknown as Electron.WebContents, url);
    }
    if (url !== request.url) {
      await serve(paused, url, session);
      return;
    }
    const { beforeSendHeaders, headersReceived } = session.webRequest;
    const wanted = await beforeSendHeaders?.(details(paused, { requestHeaders: { ...request.headers } }));
    if (wanted?.cancel) {
      await line.send("Fetch.failRequest", { requestId, errorReason: "BlockedByClient" });
      return;
    }
    await line.send("Fetch.continueRequest", {
      requestId,
      headers: wanted?.requestHeaders && entries(wanted.requestHeaders),
      interceptResponse: headersReceived !== null,
    });
  }

  async function answered(paused: Paused, session: Session): Promise<void> {
    const { requestId, responseHeaders = [], responseStatusCode = 0, responseStatusText } = paused;
    if (paused.responseErrorReason) {
      await line.send("Fetch.continueRequest", { requestId });
      return;
    }
    const received = Object.groupBy(responseHeaders, ({ name }) => name);
    const wanted = await session.webRequest.headersReceived?.(
      details(paused, {
        statusCode: responseStatusCode,
        statusLine: `HTTP/1.1 ${responseStatusCode} ${responseStatusText ?? ""}`,
        responseHeaders: Object.fromEntries(
          Object.entries(received).map(([name, values = []]) => [name, values.map(({ value }) => value)]),
        ),
      }),
    );
    if (wanted?.cancel) {
      await line.send("Fetch.failRequest", { requestId, errorReason: "BlockedByClient" });
      return;
    }
    await line.send("Fetch.continueResponse", {
      requestId,
      ...(wanted?.responseHeaders && {
        responseCode: responseStatusCode,
        responseHeaders: entries(wanted.responseHeaders),
      }),
    });
  }

  async function serve({ requestId, request }: Paused, url: string, session: Session): Promise<void> {
    const body = request.postData === undefined ? {} : { body: request.postData };
    const response = await session.protocol.serve(url, { method: request.method, headers: request.headers, ...body });
    if (!response) {
      await line.send("Fetch.failRequest", { requestId, errorReason: "Failed" });
      return;
    }
    await line.send("Fetch.fulfillRequest", {
      requestId,
      responseCode: response.status,
      responseHeaders: entries(Object.fromEntries(response.headers)),
      body: Buffer.from(await response.arrayBuffer()).toString("base64"),
    });
  }
}

const RESOURCE_TYPES: Partial<
  Record<Protocol.Network.ResourceType, Electron.OnBeforeSendHeadersListenerDetails["resourceType"]>
> = {
  Document: "mainFrame",
  Stylesheet: "stylesheet",
  Script: "script",
  Image: "image",
  Font: "font",
  XHR: "xhr",
  Fetch: "xhr",
  Ping: "ping",
  Media: "media",
};

function details<F extends object>({ requestId, request, resourceType }: Paused, facts: F) {
  return {
    id: Number(requestId.replace(/\D/g, "")),
    url: request.url,
    method: request.method,
    resourceType: RESOURCE_TYPES[resourceType] ?? "other",
    referrer: request.headers.Referer ?? "",
    timestamp: Date.now(),
    ...facts,
  };
}

function entries(headers: Record<string, string | string[]>): HeaderEntry[] {
  return Object.entries(headers).flatMap(([name, values]) => [values].flat().map((value) => ({ name, value })));
}

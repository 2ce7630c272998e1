import { EventEmitter } from "node:events";
import { browser } from "./chromium/browser.ts";
import type { Like } from "./like.ts";
import { addScheme, toBrowser } from "./ownSchemes.ts";

type BeforeSendHeaders = Electron.WebRequest["onBeforeSendHeaders"];
type HeadersReceived = Electron.WebRequest["onHeadersReceived"];
type Handler = (request: Request) => Response | Promise<Response>;
type PermissionRequestHandler = Parameters<Electron.Session["setPermissionRequestHandler"]>[0];
type PermissionCheckHandler = Parameters<Electron.Session["setPermissionCheckHandler"]>[0];

/** Every permission that a page may ask for, with the name that Chromium knows it by. */
const PERMISSIONS = [
  { name: "media", mediaType: "audio", chromium: "microphone" },
  { name: "media", mediaType: "video", chromium: "camera" },
  { name: "notifications", chromium: "notifications" },
  { name: "clipboard-read", chromium: "clipboard-read" },
  { name: "clipboard-sanitized-write", chromium: "clipboard-write" },
  { name: "geolocation", chromium: "geolocation" },
] as const;

/** A memory of cookies and storage, with the rules for the pages that use it. */
export class Session extends EventEmitter implements Like<Electron.Session, Session, "protocol" | "webRequest"> {
  readonly protocol = new Protocol();
  readonly webRequest = new WebRequest();
  /** Null for the one that outlives the program; all persistent partitions share it. */
  readonly #context: Promise<string> | null;
  #mayAsk: PermissionRequestHandler = null;
  #has: PermissionCheckHandler = null;

  constructor(persistent: boolean) {
    super();
    this.#context = persistent
      ? null
      : browser()
          .line.send("Target.createBrowserContext", { disposeOnDetach: true })
          .then(({ browserContextId }) => browserContextId);
  }

  async browserContext(): Promise<{ browserContextId?: string }> {
    return this.#context ? { browserContextId: await this.#context } : {};
  }

  setPermissionRequestHandler(handler: PermissionRequestHandler): void {
    this.#mayAsk = handler;
  }

  setPermissionCheckHandler(handler: PermissionCheckHandler): void {
    this.#has = handler;
  }

  /** No page here ever sees a device. */
  setDevicePermissionHandler(): void {}

  /** Chromium doesn't tell when a page asks, so the handlers decide for a page before it loads. */
  async settlePermissions(page: Electron.WebContents, address: string): Promise<void> {
    const origin = URL.parse(toBrowser(address))?.origin;
    if (!origin || origin === "null") return;
    const context = await this.browserContext();
    await Promise.all(
      PERMISSIONS.map(async (permission) => {
        const granted = await this.#decide(page, permission, address);
        await browser().line.send("Browser.setPermission", {
          permission: { name: permission.chromium },
          setting: granted ? "granted" : "denied",
          origin,
          ...context,
        });
      }),
    );
  }

  async #decide(
    page: Electron.WebContents,
    permission: (typeof PERMISSIONS)[number],
    address: string,
  ): Promise<boolean> {
    const { name } = permission;
    const facts = { isMainFrame: true, requestingUrl: address };
    const mediaType = "mediaType" in permission ? permission.mediaType : undefined;
    if (this.#has && !this.#has(page, name, new URL(address).origin, { ...facts, mediaType })) return false;
    const ask = this.#mayAsk;
    if (!ask) return true;
    return new Promise((resolve) => {
      ask(page, name, resolve, { ...facts, ...(mediaType && { mediaTypes: [mediaType] }) });
    });
  }

  async clearStorageData(options: Electron.ClearStorageDataOptions = {}): Promise<void> {
    const { line } = browser();
    if (!options.origin) {
      await line.send("Storage.clearCookies", await this.browserContext());
      return;
    }
    await line.send("Storage.clearDataForOrigin", { origin: toBrowser(options.origin), storageTypes: "all" });
  }

  async clearCache(): Promise<void> {}
}

/** Addresses of the program's own schemes, and who serves them. */
class Protocol implements Pick<Electron.Protocol, "handle" | "isProtocolHandled" | "unhandle"> {
  #handlers = new Map<string, Handler>();

  handle(scheme: string, handler: Handler): void {
    if (this.#handlers.has(scheme)) throw new Error(`Failed to register protocol: ${scheme}`);
    addScheme(scheme);
    this.#handlers.set(scheme, handler);
  }

  unhandle(scheme: string): void {
    this.#handlers.delete(scheme);
  }

  isProtocolHandled(scheme: string): boolean {
    return this.#handlers.has(scheme);
  }

  /** The handler's answer, or null for an address that no handler serves. */
  async serve(address: string, init: RequestInit): Promise<Response | null> {
    const handler = this.#handlers.get(address.slice(0, address.indexOf(":")));
    return handler ? handler(new Request(address, init)) : null;
  }

  registerSchemesAsPrivileged(schemes: Electron.CustomScheme[]): void {
    for (const { scheme } of schemes) addScheme(scheme);
  }
}

class WebRequest implements Pick<Electron.WebRequest, "onBeforeSendHeaders" | "onHeadersReceived"> {
  beforeSendHeaders: Hook<Electron.OnBeforeSendHeadersListenerDetails, Electron.BeforeSendResponse> | null = null;
  headersReceived: Hook<Electron.OnHeadersReceivedListenerDetails, Electron.HeadersReceivedResponse> | null = null;

  onBeforeSendHeaders: BeforeSendHeaders = (...given: unknown[]) => {
    this.beforeSendHeaders = hook(given);
  };

  onHeadersReceived: HeadersReceived = (...given: unknown[]) => {
    this.headersReceived = hook(given);
  };
}

/** A listener of requests, asked for those whose address its filter names. */
export type Hook<D, R> = (details: D) => Promise<R>;

function hook<D extends { url: string }, R extends object>(given: unknown[]): Hook<D, R> | null {
  const listener = given.at(-1) as ((details: D, callback: (response: R) => void) => void) | null;
  const urls = given.length > 1 ? (given[0] as Electron.WebRequestFilter).urls : ["<all_urls>"];
  if (!listener) return null;
  const wanted = urls.map(
    (url) =>
      new RegExp(
        `^${url
          .replace("<all_urls>", "*")
          .replace(/[.+?^${}()|[\]\\]/g, "\\$&")
          .replaceAll("*", ".*")}$`,
      ),
  );
  return (details) =>
    wanted.some((pattern) => pattern.test(details.url))
      ? new Promise((resolve) => listener(details, resolve))
      : Promise.resolve({} as R);
}

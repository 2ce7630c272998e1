import { browser } from "../chromium/browser.ts";
import type { Like } from "../like.ts";
import { addScheme, secureScheme, toBrowser } from "./ownSchemes.ts";

type Handler = (request: Request) => Response | Promise<Response>;
type PermissionRequestHandler = Parameters<Electron.Session["setPermissionRequestHandler"]>[0];
type PermissionCheckHandler = Parameters<Electron.Session["setPermissionCheckHandler"]>[0];
type BeforeSendHeaders = (
  details: { url: string; requestHeaders: Record<string, string> },
  send: (response: Electron.BeforeSendResponse) => void,
) => void;

/** Permissions that a page may ask for, with the names that Chromium knows them by. */
const PERMISSIONS = {
  media: "microphone",
  notifications: "notifications",
  "clipboard-sanitized-write": "clipboard-write",
  geolocation: "geolocation",
} as const;

/** A memory of cookies and storage, with the rules for the pages that use it. */
export class Session implements Like<Electron.Session, Session, "protocol" | "webRequest"> {
  readonly protocol = new Protocol();
  readonly webRequest = new WebRequest();
  #mayAsk: PermissionRequestHandler = null;
  #has: PermissionCheckHandler = null;
  readonly #isPartition: boolean;
  #context: Promise<string> | undefined;

  /** The default session outlives the program; a partition is kept in memory only. */
  constructor(isPartition: boolean) {
    this.#isPartition = isPartition;
  }

  /** What Chromium calls a partition. It is made for its first page. */
  get context(): Promise<string> | undefined {
    if (!this.#isPartition) return undefined;
    this.#context ??= browser()
      .line.send("Target.createBrowserContext")
      .then(({ browserContextId }) => browserContextId);
    return this.#context;
  }

  setPermissionRequestHandler(handler: PermissionRequestHandler): void {
    this.#mayAsk = handler;
  }

  setPermissionCheckHandler(handler: PermissionCheckHandler): void {
    this.#has = handler;
  }

  /** No page here finds a USB or serial device. */
  setDevicePermissionHandler(): void {}

  /** Chromium doesn't tell when a page asks, so the handlers decide for a page before it loads. */
  async settlePermissions(page: Electron.WebContents, address: string): Promise<void> {
    const origin = URL.parse(toBrowser(address))?.origin;
    if (!origin || origin === "null") return;
    const browserContextId = await this.context;
    await Promise.all(
      Object.entries(PERMISSIONS).map(async ([permission, name]) => {
        const granted = await this.#decide(page, permission as keyof typeof PERMISSIONS, address);
        const setting = granted ? "granted" : "denied";
        await browser().line.send("Browser.setPermission", { permission: { name }, setting, origin, browserContextId });
      }),
    );
  }

  async #decide(page: Electron.WebContents, permission: keyof typeof PERMISSIONS, address: string): Promise<boolean> {
    const facts = { isMainFrame: true, requestingUrl: address };
    const [checked, asked] =
      permission === "media" ? ([{ mediaType: "audio" }, { mediaTypes: ["audio"] }] as const) : [];
    if (this.#has && !this.#has(page, permission, new URL(address).origin, { ...facts, ...checked })) return false;
    return new Promise((resolve) => {
      if (this.#mayAsk) this.#mayAsk(page, permission, resolve, { ...facts, ...asked });
      else resolve(true);
    });
  }
}

/** Addresses of the program's own schemes, and who serves them. */
class Protocol implements Pick<Electron.Protocol, "handle" | "registerSchemesAsPrivileged"> {
  #handlers = new Map<string, Handler>();

  registerSchemesAsPrivileged(schemes: Electron.CustomScheme[]): void {
    for (const { scheme, privileges } of schemes) if (privileges?.secure) secureScheme(scheme);
  }

  handle(scheme: string, handler: Handler): void {
    addScheme(scheme);
    this.#handlers.set(scheme, handler);
  }

  async serve(address: string): Promise<Response> {
    const handler = this.#handlers.get(address.slice(0, address.indexOf(":")));
    return handler ? handler(new Request(address)) : Response.error();
  }
}

class WebRequest implements Pick<Electron.WebRequest, "onBeforeSendHeaders"> {
  #listener: BeforeSendHeaders | null = null;

  onBeforeSendHeaders(...given: unknown[]): void {
    this.#listener = given.at(-1) as BeforeSendHeaders | null;
  }

  /** The headers that a request is sent with. */
  async headersFor(url: string, requestHeaders: Record<string, string>): Promise<Record<string, string | string[]>> {
    const listener = this.#listener;
    if (!listener) return requestHeaders;
    const wanted = await new Promise<Electron.BeforeSendResponse>((resolve) => {
      listener({ url, requestHeaders: { ...requestHeaders } }, resolve);
    });
    return wanted.requestHeaders ?? requestHeaders;
  }
}

const partitions = new Map<string, Session>();

/** What the program asks for as `session`. */
export const session = {
  defaultSession: new Session(false),
  fromPartition(name: string): Session {
    if (name === "") return session.defaultSession;
    const partition = partitions.get(name) ?? new Session(true);
    partitions.set(name, partition);
    return partition;
  },
};

import { browser } from "./chromium/browser.ts";
import type { Like } from "./like.ts";
import { addScheme, toBrowser } from "./ownSchemes.ts";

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

/** The memory of cookies and storage that outlives the program, with the rules for the pages that use it. */
class Session implements Like<Electron.Session, Session, "protocol" | "webRequest"> {
  readonly protocol = new Protocol();
  readonly webRequest = new WebRequest();
  #mayAsk: PermissionRequestHandler = null;
  #has: PermissionCheckHandler = null;

  setPermissionRequestHandler(handler: PermissionRequestHandler): void {
    this.#mayAsk = handler;
  }

  setPermissionCheckHandler(handler: PermissionCheckHandler): void {
    this.#has = handler;
  }

  /** Chromium doesn't tell when a page asks, so the handlers decide for a page before it loads. */
  async settlePermissions(page: Electron.WebContents, address: string): Promise<void> {
    const origin = URL.parse(toBrowser(address))?.origin;
    if (!origin || origin === "null") return;
    await Promise.all(
      Object.entries(PERMISSIONS).map(async ([permission, name]) => {
        const granted = await this.#decide(page, permission as keyof typeof PERMISSIONS, address);
        const setting = granted ? "granted" : "denied";
        await browser().line.send("Browser.setPermission", { permission: { name }, setting, origin });
      }),
    );
  }

  async #decide(page: Electron.WebContents, permission: keyof typeof PERMISSIONS, address: string): Promise<boolean> {
    const facts = { isMainFrame: true, requestingUrl: address };
    if (this.#has && !this.#has(page, permission, new URL(address).origin, facts)) return false;
    return new Promise((resolve) => {
      if (this.#mayAsk) this.#mayAsk(page, permission, resolve, facts);
      else resolve(true);
    });
  }
}

/** Addresses of the program's own schemes, and who serves them. */
class Protocol implements Pick<Electron.Protocol, "handle" | "registerSchemesAsPrivileged"> {
  #handlers = new Map<string, Handler>();

  registerSchemesAsPrivileged(): void {}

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

/** What the program asks for as `session`. */
export const session = { defaultSession: new Session() };

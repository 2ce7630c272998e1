import { readFile } from "node:fs/promises";
import { join } from "node:path";
import { app, protocol, session } from "electron";
import { CONTENT_SECURITY_POLICY } from "./safety/contentSecurity.ts";

const SCHEME = "app";
const TYPES: Record<string, string> = {
  html: "text/html; charset=utf-8",
  js: "text/javascript; charset=utf-8",
  css: "text/css; charset=utf-8",
  svg: "image/svg+xml",
  woff2: "font/woff2",
};

/** The built form of a script in `src/pageApi/`. */
export const pageApiScript = (name: string) => join(app.getAppPath(), `build/pageApi/${name}.cjs`);

/** The address of one of the program's own pages. */
export function ownPageUrl(page: string): string {
  return `${SCHEME}://pages/${page}/index.html`;
}

export function isOwnPage(address: string): boolean {
  return address.startsWith(`${SCHEME}://pages/`);
}

/** Before the desktop shell is ready: our pages have an origin of their own, and are no files to the browser. */
export function announceOwnPages(): void {
  protocol.registerSchemesAsPrivileged([{ scheme: SCHEME, privileges: { standard: true, secure: true } }]);
}

/** Serves the program's own pages from what was built with it. A partition must be told so on its own. */
export function serveOwnPages(pages = session.defaultSession, socketOrigin?: string): void {
  const policy = CONTENT_SECURITY_POLICY + (socketOrigin ? `; connect-src ${socketOrigin}` : "");
  pages.protocol.handle(SCHEME, async ({ url }) => {
    const { host, pathname } = new URL(url);
    const [, page, file] = /^\/(\w+)\/([\w.-]+)$/.exec(pathname) ?? [];
    const type = TYPES[file?.split(".").at(-1) ?? ""];
    if (host !== "pages" || !page || !file || !type) return new Response(null, { status: 404 });
    try {
      const body = await readFile(join(app.getAppPath(), "build/pages", page, file));
      return new Response(new Uint8Array(body), {
        headers: { "content-type": type, "content-security-policy": policy },
      });
    } catch {
      return new Response(null, { status: 404 });
    }
  });
}

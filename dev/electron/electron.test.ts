import { once } from "node:events";
import { mkdtempSync, writeFileSync } from "node:fs";
import { createServer } from "node:http";
import { createRequire } from "node:module";
import type { AddressInfo } from "node:net";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { setTimeout as pause } from "node:timers/promises";
import { app, BrowserWindow, ipcMain, protocol, session, type WebPreferences } from "electron";
import { afterAll, afterEach, beforeAll, expect, test, vi } from "vitest";
import { PATIENCE_MS } from "../../test/patience.ts";

// The module that the stand-in itself has, and not a second one.
const { screenPicture }: typeof import("./desk/picture.ts") = createRequire(import.meta.url)("./desk/picture.ts");

const home = mkdtempSync(join(tmpdir(), "electron-"));
const seen: { url: string; mark: string | undefined }[] = [];
const server = createServer((request, response) => {
  seen.push({ url: `http://${request.headers.host}${request.url}`, mark: request.headers["x-mark"]?.toString() });
  if (request.url === "/away") {
    response.writeHead(302, { location: `${foreign}/landed` }).end();
    return;
  }
  response.setHeader("content-type", "text/html");
  response.setHeader("content-security-policy", "script-src 'none'");
  response.end(`<title>${request.url}</title><a href="${foreign}/link">leave</a>`);
});
let origin = "";
let foreign = "";

beforeAll(async () => {
  await new Promise<void>((resolve) => server.listen(0, "127.0.0.1", resolve));
  const { port } = server.address() as AddressInfo;
  origin = `http://127.0.0.1:${port}`;
  foreign = `http://localhost:${port}`;
  app.setPath("userData", home);
  // Else the program would quit with its last window.
  app.on("window-all-closed", () => {});
  await app.whenReady();
  session.defaultSession.protocol.handle(
    "own",
    () => new Response("<h1>Own</h1>", { headers: { "content-type": "text/html" } }),
  );
});

afterEach(() => {
  for (const window of BrowserWindow.getAllWindows()) window.destroy();
  seen.length = 0;
});

afterAll(async () => {
  const exit = vi.spyOn(process, "exit").mockReturnValue(undefined as never);
  app.exit();
  await vi.waitFor(() => expect(exit).toHaveBeenCalled(), PATIENCE_MS);
  server.close();
});

/** Runs in the page's own world. */
const inPage = (window: BrowserWindow, code: string) => window.webContents.executeJavaScript(code);

async function openWindow(address: string, webPreferences: WebPreferences = {}): Promise<BrowserWindow> {
  const window = new BrowserWindow({ webPreferences: { ...webPreferences, sandbox: true } });
  await window.loadURL(address);
  return window;
}

function pageApi(text: string): string {
  const path = join(home, "pageApi.cjs");
  writeFileSync(path, `const { contextBridge, ipcRenderer } = require("electron"); ${text}`);
  return path;
}

test("the page API lives in a world of its own, and its functions answer in the page", async () => {
  const preload = pageApi(`
    globalThis.secret = 1;
    contextBridge.exposeInMainWorld("api", {
      list: [1, { two: 2 }],
      add: (a, b) => a + b,
      fail: () => { throw new RangeError("too far") },
      ask: (...values) => ipcRenderer.invoke("ask", ...values),
      on(take) {
        const listener = (_, value) => take(value);
        ipcRenderer.on("news", listener);
        return () => ipcRenderer.removeListener("news", listener);
      },
    });`);
  const window = await openWindow(origin, { preload });

  expect(await inPage(window, "[typeof secret, typeof require, typeof process, typeof toMain]")).toEqual(
    Array(4).fill("undefined"),
  );
  expect(await inPage(window, "[api.add(1, 2), api.list[1].two, Object.isFrozen(api)]")).toEqual([3, 2, true]);
  expect(await inPage(window, "try { api.fail() } catch (error) { error.message }")).toBe("too far");

  await inPage(window, "globalThis.news = []; globalThis.off = api.on((value) => news.push(value)); 0");
  window.webContents.send("news", 1);
  await inPage(window, "off()");
  window.webContents.send("news", 2);
  expect(await inPage(window, "news")).toEqual([1]);
});

test("a page API that breaks, or isn't there, is told of", async () => {
  for (const [preload, reason] of [
    [pageApi(`throw new Error("broken");`), "broken"],
    [join(home, "missing.cjs"), "ENOENT"],
  ] as const) {
    const window = new BrowserWindow({ webPreferences: { preload } });
    const told = once(window.webContents, "preload-error");
    await window.loadURL(origin);
    expect(await told).toEqual([
      expect.anything(),
      preload,
      expect.objectContaining({ message: expect.stringContaining(reason) }),
    ]);
  }
});

test("a request carries plain data whole, refuses other things, and brings back its failure's words", async () => {
  const preload = pageApi(`contextBridge.exposeInMainWorld("ask", (...values) => ipcRenderer.invoke(...values));`);
  const window = await openWindow(origin, { preload });
  const received = vi.fn();
  ipcMain.handle("echo", (_event, ...values) => {
    received(...values);
    return values;
  });
  const back = "ask('echo', undefined, null, { a: [NaN, 'é'] }).then(([a, b, c]) => [a === undefined, b, String(c.a)])";
  expect(await inPage(window, back)).toEqual([true, null, "NaN,é"]);
  expect(received).toHaveBeenCalledWith(undefined, null, { a: [Number.NaN, "é"] });
  expect(await inPage(window, "ask('echo', { a: undefined }).then(([sent]) => Object.keys(sent))")).toEqual(["a"]);

  const log = vi.spyOn(console, "error").mockReturnValue();
  const failure = (call: string) => inPage(window, `${call}.catch((error) => error.message)`);
  expect(await failure("ask('echo', new Date())")).toBe("An object could not be cloned.");
  expect(await failure("ask('nobody')")).toBe(
    "Error invoking remote method 'nobody': Error: No handler registered for 'nobody'",
  );
  ipcMain.handle("fails", () => {
    throw new TypeError("not so");
  });
  expect(await failure("ask('fails')")).toBe("Error invoking remote method 'fails': TypeError: not so");
  log.mockRestore();
});

test("the sender's frame is where the page really is", async () => {
  const preload = pageApi(`contextBridge.exposeInMainWorld("ask", () => ipcRenderer.invoke("where"));`);
  ipcMain.handle("where", ({ sender, senderFrame }) => [senderFrame?.url, sender.id]);
  const window = await openWindow(`${origin}/a#b`, { preload });
  // What a page says about itself doesn't count.
  const asked = "globalThis.URL = null; history.pushState(0, '', '/c'); ask()";
  expect(await inPage(window, asked)).toEqual([`${origin}/c`, window.webContents.id]);
  await window.loadURL("own://pages/x?y");
  expect(await inPage(window, "ask()")).toEqual(["own://pages/x?y", window.webContents.id]);
  expect(window.webContents.getURL()).toBe("own://pages/x?y");
});

test("the header hook sees every request anew, also after a redirect", async () => {
  session.defaultSession.webRequest.onBeforeSendHeaders(({ url, requestHeaders }, send) => {
    send({ requestHeaders: url.startsWith(origin) ? { ...requestHeaders, "x-mark": "1" } : requestHeaders });
  });
  await openWindow(`${origin}/away`);
  expect(seen).toEqual([
    { url: `${origin}/away`, mark: "1" },
    { url: `${foreign}/landed`, mark: undefined },
  ]);
  session.defaultSession.webRequest.onBeforeSendHeaders(null);
});

test("a window that is gone throws at whatever it is asked but whether it is", async () => {
  const window = await openWindow(origin);
  const page = window.webContents;
  window.destroy();
  expect([window.isDestroyed(), page.isDestroyed()]).toEqual([true, true]);
  for (const call of [() => window.webContents, () => window.getBounds(), () => page.send("news"), () => page.id])
    expect(call).toThrow("Object has been destroyed");
});

test("no window goes without isolation and sandbox, or gets Node", () => {
  for (const weak of [{ contextIsolation: false }, { sandbox: false }, { nodeIntegration: true }])
    expect(() => new BrowserWindow({ webPreferences: weak })).toThrow("isolated");
});

test("only pages of a secure scheme find a microphone", async () => {
  protocol.registerSchemesAsPrivileged([{ scheme: "safe", privileges: { standard: true, secure: true } }]);
  session.defaultSession.protocol.handle("safe", () => new Response());
  const window = await openWindow("own://pages/x");
  expect(await inPage(window, "typeof navigator.mediaDevices")).toBe("undefined");
  await window.loadURL("safe://pages/x");
  expect(await inPage(window, "typeof navigator.mediaDevices")).toBe("object");
});

test("zoom is shared by the windows of one host, unless a window keeps out of it", async () => {
  const windows = await Promise.all([
    openWindow("own://zoom/a"),
    openWindow("own://zoom/b"),
    openWindow("own://zoom/c", { zoomMode: "disabled" }),
    openWindow(origin),
  ]);
  Object.assign(windows[0].webContents, { zoom: 2 });
  const widths = () => Promise.all(windows.map((window) => inPage(window, "innerWidth")));
  await expect.poll(widths).toEqual([400, 400, 800, 800]);
});

test("the screen can be seen also while a page changes its process", async () => {
  const window = await openWindow(origin);
  const pictures: Promise<Buffer>[] = [];
  for (const address of Array(5).fill([foreign, origin]).flat()) {
    const loaded = window.loadURL(address);
    while (window.webContents.isLoadingMainFrame()) {
      pictures.push(screenPicture());
      await pause(5);
    }
    await loaded;
  }
  await Promise.all(pictures);
});

test("permissions are the handler's to give", async () => {
  session.defaultSession.setPermissionRequestHandler((_page, permission, decide, { requestingUrl }) => {
    decide(permission === "notifications" && requestingUrl.startsWith(foreign));
  });
  const state = "navigator.permissions.query({ name: 'notifications' }).then(({ state }) => state)";
  const window = await openWindow(origin);
  expect(await inPage(window, state)).toBe("denied");
  await window.loadURL(foreign);
  expect(await inPage(window, state)).toBe("granted");
  session.defaultSession.setPermissionRequestHandler(null);
});

test("the program decides where pages go and what they open", async () => {
  const window = await openWindow(origin);
  const page = window.webContents;
  const wanted: string[] = [];
  page.on("will-navigate", (event) => {
    wanted.push(event.url);
    event.preventDefault();
  });
  page.setWindowOpenHandler(({ url }) => {
    wanted.push(url);
    return { action: url.startsWith(origin) ? "allow" : "deny" };
  });
  await inPage(window, "document.querySelector('a').click()");
  await vi.waitFor(() => expect(wanted).toEqual([`${foreign}/link`]), PATIENCE_MS);
  expect(page.getURL()).toBe(`${origin}/`);

  await inPage(window, `open('${foreign}/no', '_blank'); open('${origin}/yes', '_blank'); 0`);
  await vi.waitFor(() => {
    const shown = BrowserWindow.getAllWindows().map(({ webContents }) => webContents.getURL());
    expect(shown).toEqual([`${origin}/`, `${origin}/yes`]);
  }, PATIENCE_MS);
  expect(seen.map(({ url }) => url)).toEqual([`${origin}/`, `${origin}/yes`]);
});

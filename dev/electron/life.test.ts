/*
 * Starts small programs on `dist/electron`, each in a process of its own, and judges them by the
 * lines they print and their exit code. `run` puts a common beginning before a test's text: it
 * sets the data folder and offers `tellAll`, which prints events' names as they happen. Runs under
 * one name share that folder, and the last test needs this.
 */
import { execFile } from "node:child_process";
import { mkdirSync, mkdtempSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, test } from "vitest";
import { PATIENCE_MS } from "../../test/patience.ts";

const home = mkdtempSync(join(tmpdir(), "electron-"));

/** Runs a small program to its end, and answers the lines it wrote. */
async function run(name: string, text: string, ...args: string[]): Promise<{ lines: string[]; code: number }> {
  const path = join(home, `${name}.mjs`);
  mkdirSync(join(home, name), { recursive: true });
  writeFileSync(
    path,
    `import { app, BrowserWindow, session } from "electron";
    app.setPath("userData", ${JSON.stringify(join(home, name))});
    const tellAll = (from, ...events) => { for (const event of events) from.on(event, () => console.log(event)); };
    ${text}`,
  );
  return new Promise((resolve) => {
    // A program that fails resolves as well, since the callback passes over the error. One ended
    // by a signal, as on a timeout, has no exit code and gets -1. One that prints nothing gives
    // [""], not an empty list.
    const program = execFile(
      join(import.meta.dirname, "dist/electron"),
      [path, ...args],
      { timeout: PATIENCE_MS },
      (_, output) => resolve({ lines: output.trim().split("\n"), code: program.exitCode ?? -1 }),
    );
  });
}

test("quitting asks every window, and one that refuses keeps the program alive", async () => {
  const { lines, code } = await run(
    "quit",
    `tellAll(app, "before-quit", "window-all-closed", "will-quit", "quit");
    await app.whenReady();
    const window = new BrowserWindow();
    tellAll(window, "close", "closed");
    window.once("close", (event) => event.preventDefault());
    app.quit();
    console.log("again");
    app.quit();`,
  );
  // The refused close stops the first quit, so the second asks the window anew.
  // "window-all-closed" stays out, because the window closes as part of quitting.
  expect(lines).toEqual(["before-quit", "close", "again", "before-quit", "close", "closed", "will-quit", "quit"]);
  expect(code).toBe(0);
});

test("the program ends with its last window, unless it says otherwise", async () => {
  const text = (listener: string) =>
    `${listener} tellAll(app, "before-quit"); await app.whenReady(); new BrowserWindow().close();`;
  expect((await run("last", text(""))).lines).toEqual(["before-quit"]);
  // A listener takes the place of the default quit, and `app.exit` passes "before-quit" by, so
  // "stays" stands alone.
  const stays = `app.on("window-all-closed", () => { console.log("stays"); app.exit(3); });`;
  expect(await run("last", text(stays))).toEqual({ lines: ["stays"], code: 3 });
});

test("a second start tells the first one, and ends", async () => {
  const text = `if (app.requestSingleInstanceLock()) {
      app.on("second-instance", () => {
        console.log("again");
        app.quit();
      });
      await app.whenReady();
      console.log("first");
      const { spawn } = await import("node:child_process");
      spawn(process.execPath, [...process.execArgv, process.argv[1]], { stdio: "inherit" });
    } else {
      app.quit();
    }`;
  // The second process inherits the output, so a "first" from it would show here too.
  expect((await run("second", text)).lines).toEqual(["first", "again"]);
});

test("what pages stored is there again after the program was killed", async () => {
  const text = `await app.whenReady();
    session.defaultSession.protocol.handle("own", () => new Response("x", { headers: { "content-type": "text/html" } }));
    const window = new BrowserWindow();
    await window.loadURL("own://pages/x");
    const page = window.webContents;
    if (process.argv.at(-1) === "write") {
      await page.executeJavaScript("localStorage.kept = 'yes'; document.cookie = 'a=1; max-age=1000'");
      process.kill(process.pid, "SIGKILL");
    }
    console.log(await page.executeJavaScript("localStorage.kept + document.cookie"));
    app.quit();`;
  // SIGKILL lets no quit handler run, so the values must be kept without one. The cookie's max-age
  // makes it outlast the session.
  await run("kept", text, "write");
  expect((await run("kept", text)).lines).toEqual(["yesa=1"]);
});

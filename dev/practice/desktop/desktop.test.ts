/*
 * Starts a real Electron program on the in-memory desktop and works that desktop from the test's
 * process through a socket. The program's own window and one opened by the test then have to share
 * one stacking order, one foreground and one stream of input.
 */
import { spawn } from "node:child_process";
import { once } from "node:events";
import { mkdtempSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join, resolve } from "node:path";
import { expect, test } from "vitest";
import { connectPracticeDesktop } from "./remote.ts";

test("a program's desktop is worked from another process, and its own windows are part of it", async () => {
  const folder = mkdtempSync(join(tmpdir(), "tarnel-desktop-"));
  const socket = join(folder, "desktop.sock");
  const program = join(folder, "program.mjs");
  writeFileSync(
    program,
    `import { app, BrowserWindow } from "electron";
    import { desktop } from ${JSON.stringify(resolve("src/main/platform/desktop.ts"))};
    await app.whenReady();
    const window = new BrowserWindow({ title: "Ours", width: 640, height: 480 });
    window.setContentProtection(true);
    desktop().hearInput(({ kind }) => kind === "key" && window.minimize());
    console.log("ready");`,
  );
  const running = spawn("dev/electron/dist/electron", ["--import", resolve("dev/practice/desktop/start.ts"), program], {
    env: { ...process.env, LOCALAPPDATA: folder, TARNEL_PRACTICE_DESKTOP: socket },
    stdio: ["ignore", "pipe", "inherit"],
  });
  try {
    // The program prints only once its window is open and it listens for input, so the first
    // output means both are there.
    await once(running.stdout, "data");
    const desktop = await connectPracticeDesktop(socket);
    const [ours] = await desktop.enumVisibleTitledWindows();
    expect(ours).toMatchObject({ title: "Ours", pid: running.pid, rect: { width: 640, height: 480 } });
    const hwnd = ours?.hwnd ?? "";
    expect(await desktop.getForegroundWindow()).toBe(hwnd);
    expect(await desktop.displayAffinity(hwnd)).toBe(0x11);

    const pms = await desktop.openWindow({ title: "Open Dental", exe: "OpenDental.exe" });
    await desktop.personFocuses(pms);
    expect(await desktop.windowBelow(pms)).toBe(hwnd);
    // Ours has to be in front before the key press, or the foreground check after it would prove
    // nothing.
    expect(await desktop.setForeground(hwnd)).toBe(true);
    // The program's hearInput handler minimises its window on a key, and the foreground falls to
    // the window below.
    await desktop.personActs({ kind: "key", keycode: 1 });
    expect(await desktop.findWindow(hwnd)).toMatchObject({ minimised: true });
    expect(await desktop.getForegroundWindow()).toBe(pms);
    // An error raised in the program's process has to reach the caller here.
    await expect(desktop.changeWindow("7", {})).rejects.toThrow("has no window 7");
    desktop.hangUp();
  } finally {
    running.kill();
    await once(running, "exit");
  }
});

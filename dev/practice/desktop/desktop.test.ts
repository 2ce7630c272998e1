import { spawn } from "node:child_process";
import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, test } from "vitest";
import { connectPracticeDesktop } from "./remote.ts";

test("a desktop inside another program is worked from here, and seen by that program", async () => {
  const folder = mkdtempSync(join(tmpdir(), "tarnel-desktop-"));
  const socket = join(folder, "desktop.sock");
  const program = `
    const { desktop } = await import("./src/main/platform/desktop.ts");
    desktop().hearInput((event) => desktop().showSystemCursor(event.kind !== "key"));
    process.stdout.write("ready");
    setInterval(() => {}, 1000);`;
  const running = spawn(
    process.execPath,
    ["--import", "./dev/practice/desktop/start.ts", "--input-type=module", "-e", program],
    {
      env: { ...process.env, TARNEL_PRACTICE_DESKTOP: socket },
    },
  );
  try {
    await new Promise((resolve) => running.stdout.once("data", resolve));
    const desktop = await connectPracticeDesktop(socket);
    const hwnd = await desktop.openWindow({ title: "Open Dental", exe: "OpenDental.exe" });
    await desktop.personFocuses(hwnd);
    expect(await desktop.getForegroundWindow()).toBe(hwnd);
    await desktop.personActs({ kind: "key", keycode: 1 });
    expect(await desktop.cursorShown()).toBe(false);
    await expect(desktop.changeWindow("7", {})).rejects.toThrow("has no window 7");
    desktop.hangUp();
  } finally {
    running.kill();
    rmSync(folder, { recursive: true });
  }
});

/**
 * Loaded before the program starts, this gives it the practice's desktop in place of the real one: its windows, its
 * processes and its credentials. It runs in Electron itself too, so it may use nothing of the stand-in. With
 * TARNEL_PRACTICE_DESKTOP set to the path of a socket, another process can open windows and act as the person there: see
 * remote.ts.
 */
import type { ChildProcess } from "node:child_process";
import { subscribe } from "node:diagnostics_channel";
import { rmSync, writeFileSync } from "node:fs";
import { createServer } from "node:net";
import { homedir, tmpdir } from "node:os";
import { join } from "node:path";
import { createInterface } from "node:readline";
import { app, screen } from "electron";
import { messageOf } from "../../../src/main/base/log.ts";
import { practiceDesktopKey } from "../../../src/main/platform/desktop.ts";
import { microphoneFile } from "../sound/microphone.ts";
import { PracticeDesktop } from "./PracticeDesktop.ts";
import { signatureLine } from "./signatures.ts";
import { installProgram } from "./software.ts";

const desktop = new PracticeDesktop();
Object.assign(globalThis, { [practiceDesktopKey]: desktop });
app.on("browser-window-created", (_event, window) =>
  // Only on Windows does Electron know the screen's own pixels.
  desktop.adopt(window, () => screen.dipToScreenRect?.(window, window.getBounds()) ?? window.getBounds()),
);

subscribe("child_process", (message) => {
  const child = (message as { process: ChildProcess }).process;
  child.once("spawn", () => child.spawnfile.endsWith("python.exe") && desktop.adoptChild(child));
});

for (const exe of ["OpenDental.exe", "Dentrix.exe", "Eaglesoft.exe", "AbelDent.exe"]) {
  const path = installProgram(desktop, join(tmpdir(), "Practice Programs"), exe);
  writeFileSync(path, signatureLine({ status: "NotSigned", subject: "", productVersion: "24.3.41" }));
  if (exe === "OpenDental.exe") desktop.startProcess({ exe, path });
}
desktop.openSoftware("Open Dental");

// The practice never hears the computer's real microphone.
app.commandLine.appendSwitch("use-fake-device-for-media-stream");
app.commandLine.appendSwitch("use-file-for-fake-audio-capture", microphoneFile(homedir()));

const socket = process.env.TARNEL_PRACTICE_DESKTOP;
if (socket) listen(socket);

function listen(path: string): void {
  rmSync(path, { force: true });
  createServer(async (line) => {
    line.on("error", () => line.destroy());
    for await (const request of createInterface({ input: line }))
      line.write(`${JSON.stringify(await answer(request))}\n`);
  })
    .listen(path)
    .unref();
}

async function answer(request: string): Promise<{ answer: unknown } | { error: string }> {
  try {
    const { call, args } = JSON.parse(request);
    const method: unknown = Reflect.get(desktop, call);
    if (typeof method !== "function") throw new Error(`The practice's desktop can't ${call}`);
    return { answer: await method.apply(desktop, args) };
  } catch (error) {
    return { error: messageOf(error) };
  }
}

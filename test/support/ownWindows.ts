// Real windows with their real pages, in the test's own process: for what no page can ask for, and what needs a clock.

import { mkdtempSync } from "node:fs";
import { createRequire } from "node:module";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { app, BrowserWindow } from "electron";
import { afterAll, afterEach, beforeAll, beforeEach, expect, vi } from "vitest";
import type { WindowState } from "../../dev/electron/window/windowState.ts";
import { PracticeDesktop } from "../../dev/practice/desktop/PracticeDesktop.ts";
import { saveSettings } from "../../src/main/base/settings.ts";
import { handleAutomationRequests } from "../../src/main/ipc/clinic/automation.ts";
import { handleCardRequests } from "../../src/main/ipc/clinic/cards.ts";
import { useDesktop } from "../../src/main/platform/desktop.ts";
import { emptyDesktop } from "../../src/main/platform/emptyDesktop.ts";
import { announceOwnPages, serveOwnPages } from "../../src/main/webApp/ownPages.ts";
import { windowOf } from "../../src/main/webApp/windows.ts";
import type { WindowRole } from "../../src/shared/channels/channel.ts";
import { PATIENCE_MS, until } from "../patience.ts";
import { programIsBuilt } from "../setup/sharedBuild.ts";

// Loaded by Node, as "electron" is: an import would give the test a second stand-in, without windows.
const require = createRequire(import.meta.url);
export const hands: typeof import("../../dev/electron/desk/hands.ts") = require("../../dev/electron/desk/hands.ts");
export const {
  screen,
}: typeof import("../../dev/electron/workstation/screen.ts") = require("../../dev/electron/workstation/screen.ts");

/** For a test file. The program's clock then moves only when the test moves it; the pages keep their own. */
export function useOwnWindows(): void {
  beforeAll(async () => {
    await programIsBuilt();
    const home = mkdtempSync(join(tmpdir(), "windows-"));
    vi.stubEnv("LOCALAPPDATA", home);
    app.setPath("userData", home);
    app.getAppPath = () => join(import.meta.dirname, "../..");
    app.on("window-all-closed", () => {});
    announceOwnPages();
    await app.whenReady();
    useDesktop(emptyDesktop);
    // The agent's pointer would be a second page for every overlay.
    saveSettings({ appearance: { cursorRing: false } });
    serveOwnPages();
    handleAutomationRequests();
    handleCardRequests();
  });

  beforeEach(() => {
    vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout", "setInterval", "clearInterval", "Date"] });
    screen.cursor = { x: 0, y: 0 };
  });

  afterEach(() => {
    for (const window of BrowserWindow.getAllWindows()) window.destroy();
    vi.useRealTimers();
  });

  afterAll(async () => {
    const exit = vi.spyOn(process, "exit").mockReturnValue(undefined as never);
    app.exit();
    await vi.waitFor(() => expect(exit).toHaveBeenCalled(), PATIENCE_MS);
  });
}

/** After `useOwnWindows`: each test's windows stand on a practice's desktop, and it has a home and settings of its own. */
export function usePracticeDesktop(): { desktop: PracticeDesktop; home: string } {
  const stage = { desktop: new PracticeDesktop(), home: "" };
  const temporary = tmpdir();
  app.on("browser-window-created", (_event, window) => {
    stage.desktop.adopt(window, () => screen.dipToScreenRect(window, window.getBounds()));
  });
  beforeEach(() => {
    stage.desktop = new PracticeDesktop();
    stage.home = mkdtempSync(join(temporary, "home-"));
    for (const name of ["LOCALAPPDATA", "TMPDIR", "CORVANE_CUA_HOME"]) vi.stubEnv(name, stage.home);
    useDesktop(stage.desktop);
  });
  return stage;
}

/** How the window stands on the screen. */
export function stateOf(role: WindowRole): WindowState | undefined {
  return (windowOf(role) as { state?: WindowState } | null)?.state;
}

export async function inPage<T>(role: WindowRole, code: string): Promise<T> {
  return windowOf(role)?.webContents.executeJavaScript(code);
}

export async function sees(role: WindowRole, text: string): Promise<void> {
  await until(() => inPage(role, `document.body?.innerText.includes(${JSON.stringify(text)})`));
}

/** Where on the screen the button with these words, or the element with this id, lies once it has come to rest. */
export async function placeOf(role: WindowRole, name: string): Promise<Electron.Point> {
  const find = `(() => {
    const name = ${JSON.stringify(name)};
    const found = document.getElementById(name) ??
      [...document.querySelectorAll("button:enabled")].find((button) => button.innerText.trim() === name);
    const moving = document.getAnimations().some((animation) => animation instanceof CSSTransition);
    return !moving && found?.checkVisibility({ visibilityProperty: true }) && found.getBoundingClientRect().toJSON();
  })()`;
  const { bounds } = await until(() => (stateOf(role)?.visible ? stateOf(role) : null));
  const box = await until(() => inPage<DOMRect>(role, find));
  return { x: Math.round(bounds.x + box.x + box.width / 2), y: Math.round(bounds.y + box.y + box.height / 2) };
}

/** With the desk's mouse, which reaches a window only where that takes clicks. */
export async function press(role: WindowRole, name: string): Promise<void> {
  await hands.pressAt(await placeOf(role, name));
}

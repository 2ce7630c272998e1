import { existsSync, mkdirSync, mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterAll, beforeAll, expect, it, vi } from "vitest";
import { existingShortcutKeys } from "../platform/shortcutFiles.ts";
import { healInstallShortcuts } from "./shortcuts.ts";

const home = vi.hoisted(() => ({ path: "" }));

vi.mock("electron", () => ({
  app: { isPackaged: true, getPath: (name: string) => join(home.path, name) },
  shell: {
    writeShortcutLink: (path: string) => {
      writeFileSync(path, "");
      return true;
    },
  },
}));
vi.mock("../platform/desktop.ts", () => ({ nativeWindowAvailable: () => true }));

beforeAll(() => {
  home.path = mkdtempSync(join(tmpdir(), "tarnel-shortcuts-"));
  vi.stubEnv("LOCALAPPDATA", home.path);
  mkdirSync(join(home.path, "desktop"));
  mkdirSync(join(home.path, "appData/Microsoft/Windows/Start Menu/Programs"), { recursive: true });
});
afterAll(() => {
  vi.unstubAllEnvs();
});

it("gives a new computer its shortcuts, and one that a person removed only after an update lost it", () => {
  const onDesktop = join(home.path, "desktop/Corvane Tarnel.lnk");
  healInstallShortcuts();
  expect(existingShortcutKeys()).toEqual(["start-menu", "desktop"]);
  rmSync(onDesktop);
  healInstallShortcuts();
  expect(existsSync(onDesktop)).toBe(false);
  healInstallShortcuts(["desktop"]);
  expect(existsSync(onDesktop)).toBe(true);
});

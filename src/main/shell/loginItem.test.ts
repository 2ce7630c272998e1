import { app } from "electron";
import { expect, onTestFinished, test, vi } from "vitest";
import { PracticeDesktop } from "../../../dev/practice/desktop/PracticeDesktop.ts";
import { freshHome } from "../../../test/support/freshHome.ts";
import { writeWhole } from "../base/files/wholeFile.ts";
import { saveSettings } from "../base/settings.ts";
import { useDesktop } from "../platform/desktop.ts";
import { alignLoginItem } from "./loginItem.ts";

vi.mock("electron", () => {
  let item = { openAtLogin: true };
  const setLoginItemSettings = (next: typeof item) => {
    item = next;
  };
  return { app: { isPackaged: true, getLoginItemSettings: () => item, setLoginItemSettings } };
});

const inHome = freshHome();

test("Windows goes on starting Tarnel while nobody could read yet whether it should", () => {
  useDesktop(new PracticeDesktop());
  onTestFinished(() => useDesktop(null));
  const startsAtLogin = () => {
    alignLoginItem();
    return app.getLoginItemSettings().openAtLogin;
  };
  writeWhole(inHome("Corvane Tarnel", "settings.json"), "");
  expect(startsAtLogin()).toBe(true);
  saveSettings({ launchAtLogin: false });
  expect(startsAtLogin()).toBe(false);
});

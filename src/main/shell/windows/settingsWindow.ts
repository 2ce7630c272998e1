import { openOwnPage, PAGE_GROUND } from "../../webApp/programWindow.ts";
import { windowOf } from "../../webApp/windows.ts";
import { bringForward } from "./mainWindow.ts";

export function openSettingsWindow(): void {
  const open = windowOf("settings");
  if (open) {
    bringForward(open);
    return;
  }
  openOwnPage("settings", "settings", {
    title: "Settings – Corvane Tarnel",
    width: 640,
    height: 720,
    minWidth: 420,
    autoHideMenuBar: true,
    backgroundColor: PAGE_GROUND,
  });
}

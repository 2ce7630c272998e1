// Where the installer puts the program's shortcuts.
import { existsSync } from "node:fs";
import { join } from "node:path";
import { app } from "electron";

export const SHORTCUT_NAME = "Corvane Tarnel";

export const SHORTCUT_KEYS = ["start-menu", "desktop"] as const;
export type ShortcutKey = (typeof SHORTCUT_KEYS)[number];

export function isShortcutKey(value: unknown): value is ShortcutKey {
  return SHORTCUT_KEYS.includes(value as ShortcutKey);
}

/** The install shortcuts that exist now. */
export function existingShortcutKeys(): ShortcutKey[] {
  try {
    return SHORTCUT_KEYS.filter((key) => existsSync(shortcutPath(key)));
  } catch {
    return [];
  }
}

export function shortcutPath(key: ShortcutKey): string {
  const folder =
    key === "desktop" ? app.getPath("desktop") : join(app.getPath("appData"), "Microsoft/Windows/Start Menu/Programs");
  return join(folder, `${SHORTCUT_NAME}.lnk`);
}

import { existsSync } from "node:fs";
import { app, shell } from "electron";
import { z } from "zod";
import { userDataPath } from "../base/files/folders.ts";
import { jsonFile } from "../base/files/jsonFile.ts";
import { log, messageOf } from "../base/log.ts";
import { nativeWindowAvailable } from "../platform/desktop.ts";
import { existingShortcutKeys, SHORTCUT_KEYS, type ShortcutKey, shortcutPath } from "../platform/shortcutFiles.ts";

/** By this, Windows knows that a shortcut, a window and a notification belong together. */
export const APP_USER_MODEL_ID = "com.omberly.corvane.tarnel";

/** An installer that is still at work can remove a shortcut again, so missing ones are looked for later too. */
const LOOK_AGAIN_MS = [2 * 60_000, 10 * 60_000];

const seenShortcuts = jsonFile(() => userDataPath("shortcut-heal.json"), {
  schema: z.object({ seen: z.array(z.enum(SHORTCUT_KEYS)) }),
  fallback: () => ({ seen: [] }),
});

/**
 * Creates each shortcut that this computer has never had, and those listed that are missing after an update. One that
 * a person removed stays away.
 */
export function healInstallShortcuts(listed: readonly ShortcutKey[] = []): void {
  if (!app.isPackaged || !nativeWindowAvailable()) return;
  try {
    seenShortcuts.update(({ seen }) => {
      create(SHORTCUT_KEYS.filter((key) => !seen.includes(key)));
      return { seen: [...new Set([...seen, ...existingShortcutKeys()])] };
    });
  } catch (error) {
    log("shortcut-heal", `not healed: ${messageOf(error)}`);
  }
  if (listed.length === 0) return;
  create(listed);
  for (const ms of LOOK_AGAIN_MS) setTimeout(create, ms, listed).unref();
}

function create(keys: readonly ShortcutKey[]): void {
  for (const key of keys) {
    try {
      const path = shortcutPath(key);
      if (existsSync(path)) continue;
      const options = { target: process.execPath, appUserModelId: APP_USER_MODEL_ID };
      if (!shell.writeShortcutLink(path, "create", options)) throw new Error("Windows refused it");
    } catch (error) {
      log("shortcut-heal", `${key} not created: ${messageOf(error)}`);
    }
  }
}

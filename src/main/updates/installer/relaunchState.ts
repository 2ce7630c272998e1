// The marker that tells the first start after an install how things stood when the program quit for it.
import { readFileSync } from "node:fs";
import { app, type BrowserWindow } from "electron";
import { z } from "zod";
import { parseJson } from "../../../shared/json.ts";
import { discardFiles } from "../../base/files/folders.ts";
import { writeWhole } from "../../base/files/wholeFile.ts";
import { log } from "../../base/log.ts";
import { existingShortcutKeys, isShortcutKey } from "../../platform/shortcutFiles.ts";
import { getMainAppWindow } from "../../webApp/windows.ts";
import { appUpdatePath } from "./folder.ts";

const RELAUNCH_MARKER_FILE = "relaunch.json";
const RELAUNCH_MARKER_MAX_AGE_MS = 30 * 60_000;
const MOST_AHEAD_MS = 60_000;

const markerSchema = z.object({
  v: z.literal(1),
  lane: z.enum(["night", "person", "repair"]),
  atMs: z.number(),
  window: z.enum(["minimized", "maximized", "normal", "none"]),
  shortcuts: z
    .array(z.unknown())
    .catch([])
    .transform((keys) => [...new Set(keys.filter(isShortcutKey))]),
});

export type RelaunchMarker = z.output<typeof markerSchema>;

export function noteRelaunchBeforeInstall(lane: RelaunchMarker["lane"]): void {
  try {
    const window = windowStateOf(getMainAppWindow());
    const marker: RelaunchMarker = { v: 1, lane, atMs: Date.now(), window, shortcuts: existingShortcutKeys() };
    writeWhole(appUpdatePath(RELAUNCH_MARKER_FILE), JSON.stringify(marker));
  } catch {
    // The next start opens its window as any other does.
  }
}

export function discardRelaunchMarker(): void {
  discardFiles(appUpdatePath(RELAUNCH_MARKER_FILE));
}

/** A marker counts for one start, whatever it holds. */
export function takeRelaunchMarker(now = Date.now()): RelaunchMarker | null {
  if (!app.isPackaged) return null;
  const marker = parseRelaunchMarker(storedMarker(), now);
  discardRelaunchMarker();
  if (marker) log("app-update", `relaunched after the ${marker.lane} install (window ${marker.window})`);
  return marker;
}

/** How the main window stood, if there was one. */
export function windowBeforeInstall(marker: RelaunchMarker | null) {
  return marker && marker.window !== "none" ? marker.window : null;
}

export function parseRelaunchMarker(raw: unknown, now: number): RelaunchMarker | null {
  const { data: marker } = markerSchema.safeParse(raw);
  if (!marker) return null;
  const age = now - marker.atMs;
  return age >= -MOST_AHEAD_MS && age <= RELAUNCH_MARKER_MAX_AGE_MS ? marker : null;
}

function storedMarker(): unknown {
  try {
    return parseJson(readFileSync(appUpdatePath(RELAUNCH_MARKER_FILE), "utf8"));
  } catch {
    return null;
  }
}

function windowStateOf(window: BrowserWindow | null): RelaunchMarker["window"] {
  if (!window) return "none";
  if (window.isMinimized() || !window.isVisible()) return "minimized";
  return window.isMaximized() ? "maximized" : "normal";
}

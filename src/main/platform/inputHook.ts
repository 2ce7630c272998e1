import { existsSync } from "node:fs";
import { createRequire } from "node:module";
import { log, messageOf } from "../base/log.ts";
import type { InputEvent } from "./contract.ts";

const listeners = new Set<(event: InputEvent) => void>();
let hook: typeof import("uiohook-napi").uIOhook | null = null;

/** One hook serves every listener; it runs while there is one. Null when it can't run here. */
export function hearGlobalInput(listener: (event: InputEvent) => void): (() => void) | null {
  if (listeners.size === 0 && !startHook()) return null;
  // The same function may listen twice; each of its places in the set is its own.
  const place = (event: InputEvent) => listener(event);
  listeners.add(place);
  return () => {
    if (listeners.delete(place) && listeners.size === 0) hook?.stop();
  };
}

let told = false;

function startHook(): boolean {
  try {
    // Without a display the hook's start ends the whole process, and no catch helps.
    if (process.platform !== "win32" && !hasDisplay()) throw new Error("there is no display");
    hook ??= openHook();
    hook.start();
    return true;
  } catch (error) {
    if (!told) log("input", `keyboard and mouse can't be heard: ${messageOf(error)}`);
    told = true;
    return false;
  }
}

function hasDisplay(): boolean {
  const display = process.env.DISPLAY;
  const local = /^:(\d+)/.exec(display ?? "");
  return local ? existsSync(`/tmp/.X11-unix/X${local[1]}`) : Boolean(display);
}

function openHook() {
  const { uIOhook } = createRequire(import.meta.url)("uiohook-napi") as typeof import("uiohook-napi");
  const tell = (event: InputEvent) => {
    for (const listener of listeners) listener(event);
  };
  uIOhook.on("keydown", ({ keycode }) => tell({ kind: "key", keycode }));
  uIOhook.on("mousedown", () => tell({ kind: "button" }));
  uIOhook.on("mousemove", ({ x, y }) => tell({ kind: "move", x, y }));
  uIOhook.on("wheel", () => tell({ kind: "wheel" }));
  return uIOhook;
}

import { createRequire } from "node:module";
import type { InputEvent } from "./contract.ts";

const listeners = new Set<(event: InputEvent) => void>();
let hook: typeof import("uiohook-napi").uIOhook | null = null;

/** One hook serves every listener; it runs while there is one. */
export function hearGlobalInput(listener: (event: InputEvent) => void): () => void {
  // The same function may listen twice; each of its places in the set is its own.
  const place = (event: InputEvent) => listener(event);
  listeners.add(place);
  if (listeners.size === 1) startHook();
  return () => {
    if (listeners.delete(place) && listeners.size === 0) hook?.stop();
  };
}

function startHook(): void {
  // Without a display the hook's start ends the whole process, and no catch helps.
  if (process.platform !== "win32" && !process.env.DISPLAY) return;
  hook ??= openHook();
  hook.start();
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

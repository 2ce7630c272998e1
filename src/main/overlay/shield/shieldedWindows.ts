import type { BrowserWindow } from "electron";
import { windowOf } from "../../webApp/windows.ts";

/** The engine knows each by its kind. */
const SHIELDED = [
  { role: "overlay", kind: "automation" },
  { role: "live-call", kind: "live-call" },
  { role: "snippet", kind: "snippet" },
  { role: "pointer", kind: "pointer" },
] as const;

export interface ShieldedWindow {
  kind: (typeof SHIELDED)[number]["kind"];
  window: BrowserWindow;
}

/** Those of our windows that float above the practice software while the engine works in it. */
export function shieldedWindows(): ShieldedWindow[] {
  return SHIELDED.flatMap(({ role, kind }) => {
    const window = windowOf(role);
    return window ? [{ kind, window }] : [];
  });
}

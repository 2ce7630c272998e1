import type { BrowserWindow } from "electron";
import { liveOverlayWindow } from "../current.ts";
import { getAgentPointerWindowForShield } from "../pointer/agentPointer.ts";
import { getLiveCallWindowForShield } from "../side/liveCall.ts";
import { getSnippetWindowForShield } from "../side/snippet.ts";

export interface ShieldedWindow {
  /** What the engine knows it by. */
  kind: "automation" | "live-call" | "snippet" | "pointer";
  window: BrowserWindow;
}

/** Those of our windows that float above the practice software while the engine works in it. */
export function shieldedWindows(): ShieldedWindow[] {
  const floating = [
    ["automation", liveOverlayWindow()],
    ["live-call", getLiveCallWindowForShield()],
    ["snippet", getSnippetWindowForShield()],
    ["pointer", getAgentPointerWindowForShield()],
  ] as const;
  return floating.flatMap(([kind, window]) => (window ? [{ kind, window }] : []));
}

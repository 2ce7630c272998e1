// With a graphics card the page blurs the screen as it goes; without one it uses copies that were blurred once.
import { app } from "electron";
import { IPC } from "../../../shared/channels/index.ts";
import type { GlassMode } from "../../../shared/chrome/overlayState.ts";
import { liveOverlayWindow } from "../current.ts";
import { showOnPage } from "../page.ts";
import { noteHudGlass } from "../trace/hudDiagnostics.ts";

/** The shell takes a moment to find out that its graphics process won't come back. */
const GPU_RECHECK_MS = 1500;

let lastSent: GlassMode = "blur";

/** The mode that the page is to paint with. */
export function overlayGlass(): GlassMode {
  return lastSent;
}

export function overlayGlassNow(): GlassMode {
  try {
    return app.getGPUFeatureStatus().gpu_compositing.startsWith("enabled") ? "blur" : "frost";
  } catch {
    return "blur";
  }
}

export function refreshOverlayGlass(): void {
  const glass = overlayGlassNow();
  noteHudGlass(glass);
  if (glass === lastSent) return;
  lastSent = glass;
  const window = liveOverlayWindow();
  if (window) showOnPage(window, IPC.EVENT_AUTOMATION_GLASS, { glass });
}

/** Once, at start-up. */
export function ensureGpuGlassWatch(): void {
  app.on("gpu-info-update", refreshOverlayGlass);
  app.on("child-process-gone", (_event, { type }) => {
    if (type !== "GPU") return;
    refreshOverlayGlass();
    setTimeout(refreshOverlayGlass, GPU_RECHECK_MS).unref();
  });
}

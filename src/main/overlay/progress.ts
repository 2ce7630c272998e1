import type { BrowserWindow } from "electron";
import { IPC } from "../../shared/channels/index.ts";
import type { OverlayState } from "../../shared/chrome/overlayState.ts";
import { initialProgressHud, progressHudView, reduceProgressHud } from "../../shared/progressHud/progressHud.ts";
import { currentOverlayGeneration, liveOverlayWindow, overlayIsAgentChrome } from "./current.ts";
import { showOnPage } from "./page.ts";
import { windowWorkAreaInsets } from "./window/bounds.ts";

/** The progress line at the bottom of the screen, as one owner's run feeds it. */
export interface ProgressLine {
  readonly generation: number;
  follow(state: OverlayState): void;
  think(text: string): void;
  /** The run is over, though its last pane is still up. */
  park(): void;
  phase(): "showing" | "hidden" | "ended";
}

let current: ProgressLine | null = null;
let pageHoldsView = false;

/** The line of the current owner; null when its overlay has none. */
export function progressLineNow(): ProgressLine | null {
  return current?.generation === currentOverlayGeneration() ? current : null;
}

export function startProgressLine(): ProgressLine {
  const generation = currentOverlayGeneration();
  let model = initialProgressHud(Date.now());
  let sent = "";
  let parked = false;
  let ended = false;

  function send(): void {
    const window = liveOverlayWindow();
    if (!window || generation !== currentOverlayGeneration() || !overlayIsAgentChrome()) return;
    const payload = { ...progressHudView(model), insets: windowWorkAreaInsets(window) };
    const text = JSON.stringify(payload);
    if (text === sent) return;
    sent = text;
    pageHoldsView = true;
    showOnPage(window, IPC.EVENT_AUTOMATION_PROGRESS, payload);
  }

  /** A new try numbers its steps as the last one did: the page empties its line when it sees a run begin. */
  function startAgain(): void {
    ended = false;
    model = initialProgressHud(Date.now());
    send();
  }

  current = {
    generation,
    follow(state) {
      if (state.kind === "error" || state.kind === "success") ended = true;
      if (state.kind === "running" && ended) startAgain();
      model = reduceProgressHud(model, { type: "state", nowMs: Date.now(), ...state });
      send();
    },
    think(text) {
      model = reduceProgressHud(model, { type: "thinking", text, nowMs: Date.now() });
      send();
    },
    park() {
      parked = true;
    },
    phase: () => (parked || ended ? "ended" : progressHudView(model).visible ? "showing" : "hidden"),
  };
  return current;
}

/** An owner without a progress line takes down the one that an earlier owner left on the page. */
export function clearProgressLine(window: BrowserWindow): void {
  if (!pageHoldsView || !overlayIsAgentChrome()) return;
  pageHoldsView = false;
  showOnPage(window, IPC.EVENT_AUTOMATION_PROGRESS, null);
}

/** The window is gone, and its page with it. */
export function forgetProgress(): void {
  current = null;
  pageHoldsView = false;
}

// The card that keeps a person company through a cold start. Any run may take the overlay from it, and then keeps it.

import type { OverlayStep } from "../../../shared/chrome/overlayState.ts";
import { log, messageOf } from "../../base/log.ts";
import { within } from "../../base/time/timing.ts";
import { openAutomationOverlay, parkFailurePane } from "../../overlay/openAutomationOverlay.ts";
import { presses } from "../../overlay/waits/presses.ts";
import type { PmsLaunchSpec } from "./launchSpecs.ts";
import { focusPms, pmsWindow } from "./pmsWindow.ts";

const LAUNCH_READY_TIMEOUT_MS = 4 * 60_000;
const WINDOW_CHECK_MS = 1500;
const READY_PANE_MS = 1700;
const STILL_STARTING_PANE_MS = 2400;

export class StartCard {
  readonly #spec: PmsLaunchSpec;
  readonly #overlay = openAutomationOverlay(undefined, { cursorRing: false });
  #steps: OverlayStep[] = [];
  #cancelled = false;
  #wake = () => {};

  constructor(spec: PmsLaunchSpec) {
    this.#spec = spec;
    presses.on("cancel", this.#cancel);
    this.#nextStep({ id: "start", title: `Starting ${spec.displayName}…` });
  }

  /** The pane stays until it is answered. */
  showFailure(reason: string): void {
    presses.off("cancel", this.#cancel);
    if (!this.#overlay.isOwner()) return;
    const headline = `Couldn't start ${this.#spec.displayName}`;
    // The card shows no failure's headline, and Windows' own words alone tell a person nothing.
    this.#overlay.setState({ kind: "error", headline, detail: `${headline}.\n${reason}`, canRetry: false });
    parkFailurePane(this.#overlay);
  }

  /** Waits for the window, says how that went, and closes. Never rejects. */
  async driveToReady(): Promise<void> {
    try {
      this.#nextStep({
        id: "wait",
        title: `Waiting for ${this.#spec.displayName} to finish loading`,
        thoughts: "Cold starts can take a minute or two — the window will pop up on its own.",
      });
      const isSeen = await this.#waitForWindow();
      this.#nextStep(null);
      await (isSeen ? this.#showReady() : this.#showStillStarting());
    } catch (error) {
      log("pmsLaunch", `overlay drive failed: ${messageOf(error)}`);
    } finally {
      presses.off("cancel", this.#cancel);
      this.#overlay.destroyIfOwner();
    }
  }

  get #isShown(): boolean {
    return !this.#cancelled && this.#overlay.isOwner();
  }

  /** Cancel on another run's pane is not meant for this card. */
  readonly #cancel = () => {
    if (!this.#overlay.isOwner()) return;
    this.#cancelled = true;
    this.#wake();
  };

  #nextStep(step: Omit<OverlayStep, "startedAtMs"> | null): void {
    const now = Date.now();
    this.#steps = this.#steps.map((earlier) => ({ endedAtMs: now, ...earlier }));
    if (step) this.#steps.push({ ...step, startedAtMs: now });
    if (this.#isShown) this.#overlay.setState({ kind: "running", steps: this.#steps });
  }

  async #waitForWindow(): Promise<boolean> {
    const deadline = Date.now() + LAUNCH_READY_TIMEOUT_MS;
    while (!pmsWindow(this.#spec)) {
      if (this.#cancelled || Date.now() >= deadline) return false;
      await this.#pause(WINDOW_CHECK_MS);
    }
    return true;
  }

  async #showReady(): Promise<void> {
    if (this.#isShown) await focusPms(this.#spec);
    await this.#showLast("is ready", "Opened and brought to the front.", READY_PANE_MS);
  }

  #showStillStarting(): Promise<void> {
    const detail = "It's taking a little longer than usual — it should appear shortly.";
    return this.#showLast("is starting", detail, STILL_STARTING_PANE_MS);
  }

  async #showLast(how: string, detail: string, ms: number): Promise<void> {
    if (!this.#isShown) return;
    this.#overlay.setState({ kind: "success", headline: `${this.#spec.displayName} ${how}`, detail });
    await this.#pause(ms);
  }

  #pause(ms: number): Promise<void> {
    const woken = Promise.withResolvers<void>();
    this.#wake = woken.resolve;
    return within(woken.promise, ms, undefined);
  }
}

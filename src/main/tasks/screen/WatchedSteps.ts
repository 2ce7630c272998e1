import type { OverlayStep } from "../../../shared/chrome/overlayState.ts";
import type { LaneChip } from "../../../shared/runs/lane.ts";
import {
  type ActivityHooks,
  startUserActivityMonitor,
  type UserActivityMonitor,
} from "../../overlay/activity/activityMonitor.ts";
import type { OverlayHandle } from "../../overlay/ownerHandle.ts";

/** What the person did while the engine worked. */
export interface PersonAtRun {
  /** Their input holds the run just now. */
  readonly pauses: boolean;
  readonly pressedEsc: boolean;
  /** They used keys or mouse buttons at some time. */
  readonly wasSeen: boolean;
}

/** A run's steps on the overlay, and the watch for a person's input that goes with them. Both may rest and go on. */
export class WatchedSteps implements PersonAtRun {
  pauses = false;
  pressedEsc = false;
  readonly #overlay: OverlayHandle;
  readonly #hooks: ActivityHooks;
  #monitor: UserActivityMonitor | null = null;
  #steps: OverlayStep[] = [];
  #taskName: string | undefined;
  #lane: LaneChip | undefined;
  #showing = true;
  #seenEarlier = false;

  constructor(overlay: OverlayHandle, onPause: (paused: boolean) => void) {
    const pause = (paused: boolean) => {
      this.pauses = paused;
      onPause(paused);
    };
    this.#overlay = overlay;
    this.#hooks = {
      onPause: () => pause(true),
      onResume: () => pause(false),
      onEscape: () => {
        this.pressedEsc = true;
      },
    };
  }

  get wasSeen(): boolean {
    return this.#seenEarlier || (this.#monitor?.sawHumanActivity() ?? false);
  }

  /** From now on a person's input pauses the run, and Esc ends it. */
  watch(): void {
    this.#showing = true;
    this.#monitor ??= startUserActivityMonitor(this.#overlay, this.#hooks);
  }

  /** Goes on where `rest` left off. */
  resume(): void {
    this.watch();
    this.show(this.#steps);
    if (this.#taskName) this.#monitor?.setTaskName(this.#taskName);
    if (this.#lane) this.#monitor?.setLane(this.#lane);
  }

  /** No step shows over what is painted next, and the person's input is their own. */
  rest(): void {
    this.#showing = false;
    this.#seenEarlier = this.wasSeen;
    this.#monitor?.stop();
    this.#monitor = null;
  }

  show(steps: OverlayStep[]): void {
    this.#steps = steps;
    if (!this.#showing) return;
    if (this.#monitor) this.#monitor.setSteps(steps);
    else this.#overlay.setState({ kind: "running", steps });
  }

  showTaskName(name: string): void {
    this.#taskName = name;
    this.#monitor?.setTaskName(name);
  }

  showLane(lane: LaneChip): void {
    this.#lane = lane;
    this.#monitor?.setLane(lane);
  }

  /** The engine's own input is nobody's. */
  noteEngineInput(active: boolean): void {
    this.#monitor?.setInputFlightActive(active);
  }
}

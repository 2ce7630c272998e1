import { EventEmitter } from "node:events";
import { powerMonitor } from "electron";
import { log } from "../../base/log.ts";
import { every } from "../../base/time/timing.ts";
import { DEFAULT_IDLE_POLICY, type IdlePolicy, isWorkstationIdle } from "./idle.ts";

/** Tells when the workstation falls idle, and when somebody is back. */
export class IdleWindowDetector extends EventEmitter<{ change: [idle: boolean]; "enter-idle": []; "exit-idle": [] }> {
  readonly #policy: IdlePolicy;
  #started = false;
  #idle = false;
  #stopWatching: (() => void) | null = null;

  constructor(policy: IdlePolicy = {}) {
    super();
    this.#policy = policy;
  }

  start(): void {
    if (this.#started) return;
    this.#started = true;
    if (!powerMonitor) {
      log("idle", "the power monitor is unavailable; idle-window detection is disabled");
      return;
    }
    const {
      pollIntervalMs = DEFAULT_IDLE_POLICY.pollIntervalMs,
      treatLockedAsIdle = DEFAULT_IDLE_POLICY.treatLockedAsIdle,
    } = this.#policy;
    const look = () => this.#tell(isWorkstationIdle(this.#policy));
    // The event may come before the system's own state says so.
    const onLock = () => (treatLockedAsIdle ? this.#tell(true) : look());
    const stopLooking = every(pollIntervalMs, look);
    powerMonitor.on("lock-screen", onLock).on("unlock-screen", look);
    this.#stopWatching = () => {
      stopLooking();
      powerMonitor.off("lock-screen", onLock).off("unlock-screen", look);
    };
    look();
  }

  stop(): void {
    this.#stopWatching?.();
    this.#stopWatching = null;
    this.#started = false;
    this.#idle = false;
  }

  getState(): { idle: boolean; available: boolean } {
    return { idle: this.#idle, available: this.#stopWatching !== null };
  }

  #tell(idle: boolean): void {
    if (idle === this.#idle) return;
    this.#idle = idle;
    this.emit("change", idle);
    this.emit(idle ? "enter-idle" : "exit-idle");
  }
}

import { EventEmitter } from "node:events";
import type { Like } from "./like.ts";

/** Somebody sits at the workstation until a test says otherwise. */
class PowerMonitor extends EventEmitter implements Like<Electron.PowerMonitor, PowerMonitor> {
  idleSeconds = 0;
  #locked = false;

  get locked(): boolean {
    return this.#locked;
  }

  set locked(locked: boolean) {
    if (locked !== this.#locked) this.emit(locked ? "lock-screen" : "unlock-screen");
    this.#locked = locked;
  }

  getSystemIdleTime(): number {
    return this.idleSeconds;
  }

  getSystemIdleState(threshold: number): "active" | "idle" | "locked" | "unknown" {
    if (this.#locked) return "locked";
    return this.idleSeconds >= threshold ? "idle" : "active";
  }

  isOnBatteryPower(): boolean {
    return false;
  }
}

export const powerMonitor = new PowerMonitor();

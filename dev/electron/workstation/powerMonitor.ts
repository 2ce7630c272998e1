import { EventEmitter } from "node:events";

/** Somebody sits at this workstation, until a test says that they have left or locked the screen. */
class PowerMonitor
  extends EventEmitter
  implements Pick<Electron.PowerMonitor, "getSystemIdleState" | "getSystemIdleTime">
{
  idleSeconds = 0;
  #locked = false;

  getSystemIdleState(threshold: number): "active" | "idle" | "locked" {
    if (this.#locked) return "locked";
    return this.idleSeconds >= threshold ? "idle" : "active";
  }

  getSystemIdleTime(): number {
    return this.idleSeconds;
  }

  setLocked(locked: boolean): void {
    if (locked === this.#locked) return;
    this.#locked = locked;
    this.emit(locked ? "lock-screen" : "unlock-screen");
  }
}

export const powerMonitor = new PowerMonitor();

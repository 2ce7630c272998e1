import type { ReloadWaitDetail } from "./gate.ts";

export type ReloadCause = "engine" | "web";

interface Part {
  logLine: string;
  idleFloorS: number;
  /** The deployment that a reload for the web app is meant to bring. */
  deploymentId: string | null;
  sinceMs: number;
}

export interface PendingReloadView {
  engine: boolean;
  web: boolean;
  webDeploymentId: string | null;
  idleFloorS: number;
  sinceMs: number;
}

/** The one reload that waits, for a new engine, a new web app, or both. */
export class PendingReload {
  engine: Part | null = null;
  web: Part | null = null;
  sinceMs = performance.now();
  stuckReported = false;
  lastWait: ReloadWaitDetail | null = null;
  #latest: ReloadCause = "engine";

  get idleFloorS(): number {
    return Math.min(this.engine?.idleFloorS ?? Infinity, this.web?.idleFloorS ?? Infinity);
  }

  get view(): PendingReloadView {
    const { engine, web, idleFloorS, sinceMs } = this;
    const webDeploymentId = web?.deploymentId ?? null;
    return { engine: engine !== null, web: web !== null, webDeploymentId, idleFloorS, sinceMs };
  }

  get tag(): string {
    return TAGS[this.web ? "web" : "engine"];
  }

  /** What the log says when the reload happens: the latest request speaks. */
  get announcement(): { tag: string; logLine: string } {
    return { tag: TAGS[this.#latest], logLine: this[this.#latest]?.logLine ?? "" };
  }

  add(cause: ReloadCause, { logLine, idleFloorS, deploymentId }: Omit<Part, "sinceMs">): void {
    const old = this[cause];
    this[cause] = {
      logLine,
      deploymentId,
      idleFloorS: Math.min(idleFloorS, old?.idleFloorS ?? Infinity),
      sinceMs: old?.sinceMs ?? performance.now(),
    };
    this.#latest = cause;
  }

  /** Takes over the requests that came after its own. */
  absorb(later: PendingReload): void {
    for (const cause of ["engine", "web", later.#latest] as const) {
      if (later[cause]) this.add(cause, later[cause]);
    }
  }

  /** What is left is as old as the engine's request. */
  dropWeb(): void {
    this.web = null;
    this.#latest = "engine";
    if (!this.engine || this.engine.sinceMs <= this.sinceMs) return;
    this.sinceMs = this.engine.sinceMs;
    this.stuckReported = false;
    this.lastWait = null;
  }
}

const TAGS = { engine: "cua-update", web: "web-refresh" };

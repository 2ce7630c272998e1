/*
 * Takes a downloaded installer and starts it when nobody is disturbed. `atSafeMoment` loops over
 * two steps: `#untilClear` waits until nothing speaks against it, and `#try` shows the notice,
 * stops the engine's children and goes through `#commit` and `#giveWay` to the installer.
 * Conditions can change during each pause, so `#gate` is asked again before the steps that are
 * hard to undo. A try that ends "busy" or "locked" is undone, counted and repeated up to a limit;
 * a `Decline` ends the repair for good.
 */
import { pause, within } from "../../base/time/timing.ts";
import { beginRepairCommit, endRepairCommit, repairCommitInterruption } from "../../engine/gates/repairCommit.ts";
import { hasRoomFor, INSTALL_QUIT_WATCHDOG_MS, installerArgs, type WhyNot } from "../installer/quitToInstall.ts";
import { inNightInstallWindow } from "../installer/safeMoment.ts";
import { recordAttempt, recordSpawnFailure } from "./latch.ts";
import type { LatchStore } from "./latchStore.ts";
import { Decline, logRepair, type RepairRequest, type Report, repairIncident } from "./outcome.ts";

const REPAIR_IDLE_RETRY_MS = 60_000;
const REPAIR_NOTICE_MS = 8000;
const REPAIR_INCIDENT_FLUSH_MS = 2000;
const REPAIR_MAX_BUSY_DEFERRALS = 3;
const REPAIR_MAX_LOCKED_DEFERRALS = 3;

/** A request, once what doesn't count for its trigger is taken off. */
export interface RepairOrder {
  trigger: RepairRequest["trigger"];
  force: boolean;
  commandId: string | null;
}

export interface RepairNotice {
  /** False once somebody else has the overlay. */
  stillOurs(): boolean;
  /** Does nothing then. */
  close(): void;
}

export interface ReinstallDeps {
  appVersion: string;
  latch: LatchStore;
  report: Report;
  /**
   * Gives the reason, or null when nothing is busy. `ownNoticeUp` tells it that this repair has
   * its own notice on the overlay.
   */
  busy(options: { ownNoticeUp: boolean }): string | null;
  workstationIdle(): boolean;
  /** Null when it couldn't be shown. */
  showNotice(): RepairNotice | null;
  /** Whether nothing runs from the runtime afterwards. */
  endEngineChildren(): Promise<boolean>;
  restartRecorder(): void;
  sha512File(path: string): Promise<string>;
  discardDownload(path: string): void;
  /**
   * `whyNot` gives the last word: null lets the installer start, anything else stops it. The
   * result is null once the installer has started.
   */
  quitToInstall(path: string, whyNot: () => WhyNot): Promise<WhyNot>;
}

interface Installer {
  path: string;
  sha512: string;
}

type Try = "started" | "busy" | "locked";

/** The second half of a repair: it waits for a safe moment, says what is coming, clears the runtime and gives way. */
export class Reinstall {
  readonly #deps: ReinstallDeps;
  readonly #order: RepairOrder;
  /**
   * Set while `#untilClear` waits and null during a try, so `yieldToRemote` can't break into a
   * commit.
   */
  #waitReason: string | null = null;
  #preempted = false;
  #wake = () => {};
  #startReported = false;

  constructor(deps: ReinstallDeps, order: RepairOrder) {
    this.#deps = deps;
    this.#order = order;
  }

  /** Ends a repair that only waits for the night or an idle desk, which a remote one needn't. Whether it does. */
  yieldToRemote(): boolean {
    // Other reasons, such as a full disk or a busy workstation, would hold up a remote run as
    // well, so nothing is gained by giving way.
    if (this.#waitReason !== "outside_install_window" && this.#waitReason !== "user_active") return false;
    logRepair(`remote request takes over from the waiting ${this.#order.trigger} run`);
    this.#preempted = true;
    // Just cuts the current wait short; the loop in `#untilClear` then sees the flag and throws.
    this.#wake();
    return true;
  }

  /** Resolves once the installer has started, and throws a `Decline` when it never will. */
  async atSafeMoment(installer: Installer): Promise<void> {
    const deferrals = { busy: 0, locked: 0 };
    for (;;) {
      await this.#untilClear(installer);
      const end = await this.#try(installer);
      if (end === "started") return;
      // The two kinds are counted apart and over the whole run: busy, locked, busy, locked goes
      // on, and the next of either is its third and declines.
      deferrals[end] += 1;
      if (deferrals.busy >= REPAIR_MAX_BUSY_DEFERRALS) throw new Decline("busy_deferrals");
      if (deferrals.locked >= REPAIR_MAX_LOCKED_DEFERRALS) throw new Decline("runtime_locked");
      // After "busy" the gate itself waits for as long as the reason lasts. No gate shows a locked
      // runtime, so without this pause the tries would follow at once.
      if (end === "locked") await pause(REPAIR_IDLE_RETRY_MS);
    }
  }

  async #untilClear({ path }: Installer): Promise<void> {
    while (!this.#preempted) {
      const reason = this.#gate(false) ?? (hasRoomFor(path) ? null : "disk_full");
      if (reason && reason !== this.#waitReason) logRepair(`waiting: ${reason}`);
      this.#waitReason = reason;
      if (!reason) return;
      // A new promise for each round, since a resolved one would end later waits at once. Unwoken,
      // the loop looks again after a minute.
      const woken = Promise.withResolvers<void>();
      this.#wake = woken.resolve;
      await within(woken.promise, REPAIR_IDLE_RETRY_MS, undefined);
    }
    throw new Decline("superseded_by_remote");
  }

  /**
   * Busy signals hold for each trigger; the night window and the idle desk just for the automatic
   * ones. The window comes first, so a run outside it gives that reason even if the workstation is
   * also busy, and can still yield to a remote one.
   */
  #gate(ownNoticeUp: boolean): string | null {
    const automatic = this.#order.trigger !== "remote";
    if (automatic && !inNightInstallWindow(Date.now())) return "outside_install_window";
    return this.#deps.busy({ ownNoticeUp }) ?? (automatic && !this.#deps.workstationIdle() ? "user_active" : null);
  }

  /** However it ends, unless the program does, all that it has stopped runs again. */
  async #try(installer: Installer): Promise<Try> {
    const notice = this.#deps.showNotice();
    let committing = false;
    let end: Try | undefined;
    // Losing the overlay to somebody else counts as busy, as the person would no longer see what
    // is coming. When no notice could be shown, there is none to lose.
    const isDeferred = (when: string) => {
      const lostNotice = notice && !notice.stillOurs();
      const reason = lostNotice ? "automation_card" : (this.#gate(notice !== null) ?? repairCommitInterruption());
      if (reason) logRepair(`deferred ${when}: ${reason}`);
      return reason !== null;
    };
    const abort = () => {
      // The recorder doesn't start while the flag is up.
      endRepairCommit();
      notice?.close();
      // Before the commit nothing was stopped, so there is nothing to restart.
      if (committing) this.#deps.restartRecorder();
    };

    try {
      await pause(REPAIR_NOTICE_MS);
      if (isDeferred("during the notice")) return "busy";
      beginRepairCommit();
      committing = true;
      // `end` stays undefined if this throws, so the `finally` undoes a failed commit like a
      // deferred one.
      end = await this.#commit(installer, () => isDeferred("at the last step"));
      return end;
    } finally {
      if (end !== "started") abort();
      else {
        // After a start the flag and the notice stay up for the quit that should follow. If the
        // program is still here when the watchdog fires, they are taken down after all.
        setTimeout(() => {
          logRepair("still running long after the installer spawned — ending the commit");
          abort();
        }, INSTALL_QUIT_WATCHDOG_MS).unref();
      }
    }
  }

  async #commit({ path, sha512 }: Installer, isDeferred: () => boolean): Promise<Try> {
    const { report, endEngineChildren, sha512File, discardDownload } = this.#deps;
    // Reported once per repair, though a deferred try comes through here again. The pause gives
    // the incident time to leave before the program quits.
    if (!this.#startReported) {
      this.#startReported = true;
      report(
        repairIncident("runtime_repair_started", this.#order.force ? "reinstall_forced" : "reinstall_same_version"),
      );
      await pause(REPAIR_INCIDENT_FLUSH_MS);
    }
    if (!(await endEngineChildren())) return "locked";
    if (isDeferred()) return "busy";
    // The installer may have lain on disk for hours of waiting since it was checked, so it is
    // hashed again right before use.
    if ((await sha512File(path).catch(() => "")) !== sha512) {
      discardDownload(path);
      throw new Decline("hash_mismatch", "changed on disk");
    }
    // Hashing takes time, so the gate is asked once more.
    return isDeferred() ? "busy" : this.#giveWay(path, isDeferred);
  }

  async #giveWay(path: string, isDeferred: () => boolean): Promise<Try> {
    const { latch, appVersion, quitToInstall } = this.#deps;
    // Kept outside the callback, so that a failed spawn is recorded on the latch as it was before
    // this attempt was written to it.
    let prior: ReturnType<LatchStore["read"]> = null;
    const refusal = await quitToInstall(path, () => {
      if (isDeferred()) return "busy";
      // Not sooner: a remote command may be noted there while the page goes.
      prior = latch.read();
      // Written before the installer starts. An attempt that can't be noted isn't made, or nothing
      // would remember it after the quit.
      const isNoted = latch.write(recordAttempt(prior, appVersion, Date.now(), this.#order.commandId));
      return isNoted ? null : "latch_unwritable";
    });
    switch (refusal) {
      case "page_refused":
        logRepair("deferred at the last step: page_refused");
        return "busy";
      case "latch_unwritable":
        throw new Decline("latch_unwritable");
      case "not_started":
        latch.write(recordSpawnFailure(prior, appVersion, Date.now()));
        throw new Decline("spawn_failed");
      case null:
        logRepair(`installer spawned (${installerArgs("repair").join(" ")}) — quitting for the silent reinstall`);
        return "started";
      // Covers the "busy" from the callback above, whose reason `isDeferred` has already logged.
      default:
        return "busy";
    }
  }
}

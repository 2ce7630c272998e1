// Who may begin a repair, one at a time.
import { isCommandId, latchVerdict, withCommandId } from "./latch.ts";
import { Decline, declinedAtOnce, logRepair, type RepairRequest, type RepairStartResult } from "./outcome.ts";
import type { RepairOrder } from "./Reinstall.ts";
import { RepairRun, type RepairRunDeps } from "./RepairRun.ts";

export interface RepairerDeps extends RepairRunDeps {
  isPackaged(): boolean;
  /** The engine then runs from somewhere else, and no reinstall would mend it. */
  cuaHomeOverride(): boolean;
}

export function createRuntimeRepairer(deps: RepairerDeps) {
  const { appVersion: runningVersion, latch } = deps;
  let current: RepairRun | null = null;
  let autoEvaluated = false;

  async function start(request: RepairRequest): Promise<RepairStartResult> {
    // A run that yields is awaited to its end, and then current is looked at again, for another
    // waiting command may have begun meanwhile. From the check below to the new run nothing is
    // awaited, so two callers can't both start one.
    while (request.trigger === "remote" && current?.reinstall.yieldToRemote()) await current.completion;
    if (current) {
      const { completion } = current;
      return { state: "in_flight", runningVersion, summary: "repair already in progress", completion };
    }
    const order = orderOf(request);
    // The latch is read only when the first check passes, so a command declined for its build
    // leaves no id behind.
    const decline = whyNotHere(order) ?? whyLatched(order);
    if (decline) {
      decline.tell(deps.report);
      return declinedAtOnce(runningVersion, decline.reason);
    }
    logRepair(`starting (trigger ${order.trigger}${order.force ? ", forced" : ""}, running ${runningVersion})`);
    current = new RepairRun(deps, order);
    void current.completion.then(() => {
      current = null;
    });
    return current.announced;
  }

  function whyNotHere({ trigger }: RepairOrder): Decline | null {
    if (!deps.isPackaged()) return new Decline("not_packaged", "dev or unpackaged build");
    if (deps.cuaHomeOverride()) return new Decline("cua_home_override", "CORVANE_CUA_HOME is set");
    if (trigger === "remote") return null;
    if (autoEvaluated) return new Decline("already_evaluated", `trigger ${trigger}`);
    // Spent before the latch is read: an automatic request that the latch declines uses up the one
    // evaluation too.
    autoEvaluated = true;
    return null;
  }

  function whyLatched({ commandId, force }: RepairOrder): Decline | null {
    let stored = latch.read();
    if (commandId) {
      if (stored?.commandIds.includes(commandId)) return new Decline("command_replayed", `command ${commandId}`);
      stored = withCommandId(stored, runningVersion, commandId);
      // The id must be on disk before anything starts, or a later process couldn't recognise the
      // command when it comes again.
      if (!latch.write(stored)) return new Decline("latch_unwritable", "command id not recorded");
    }
    const reason = latchVerdict(stored, runningVersion, Date.now(), force);
    return reason && new Decline(reason, `version ${runningVersion}`);
  }

  return { start, busy: () => current !== null };
}

/**
 * Force counts only from a remote request. An id that doesn't fit the pattern becomes null, and is
 * then neither looked up nor recorded.
 */
function orderOf({ trigger, force, commandId }: RepairRequest): RepairOrder {
  if (trigger !== "remote") return { trigger, force: false, commandId: null };
  return { trigger, force: force === true, commandId: isCommandId(commandId) ? commandId : null };
}

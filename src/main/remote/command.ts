// A command of the maker's operators, from the web app's page to its verb and back. The page is the only road.

import { IPC } from "../../shared/channels/index.ts";
import type { WatchtowerCommandResult, WatchtowerCommandVerb } from "../../shared/channels/upkeep/watchtower.ts";
import { despite } from "../base/despite.ts";
import { messageOf } from "../base/log.ts";
import { tarnelMachineLabel } from "../watchtower/incidents/incident.ts";
import { broadcast } from "../webApp/broadcast.ts";
import { commandExpired, commandTargetsThisMachine, expiryMs, parseCommandArgs } from "./arguments.ts";
import { type Answer, type Call, failed, type Verb } from "./verb.ts";
import { collectJournal, pullBundle } from "./verbs/bundles.ts";
import { ping } from "./verbs/ping.ts";
import { runTask } from "./verbs/runTask.ts";
import { setEngineWarmup, setPollHours } from "./verbs/settings.ts";
import { showSnippet } from "./verbs/snippet.ts";
import { teachInvite } from "./verbs/teachInvite.ts";
import { repairRuntime, updateNow } from "./verbs/updates.ts";

export interface WatchtowerCommand {
  commandId: string;
  verb: string;
  /** An object, mostly as JSON. */
  args: unknown;
  expiresAt: string | null;
}

type Setting = Pick<Call, "machineLabel" | "answerLater">;

const VERBS: Record<WatchtowerCommandVerb, Verb> = {
  pull_bundle: pullBundle,
  update_now: updateNow,
  set_poll_hours: setPollHours,
  collect_journal: collectJournal,
  ping,
  show_snippet: showSnippet,
  teach_invite: teachInvite,
  repair_runtime: repairRuntime,
  set_engine_warmup: setEngineWarmup,
  run_task: runTask,
};

/** Never rejects. Every result also goes to the pages as an event, and one that comes later only so. */
export async function handleWatchtowerCommand(command: WatchtowerCommand): Promise<WatchtowerCommandResult> {
  const { commandId } = command;
  let held: Answer[] | null = [];
  const answerLater = (answer: Answer) => (held ? void held.push(answer) : emit({ commandId, ...answer }));
  const first = await executeWatchtowerCommand(command, { machineLabel: tarnelMachineLabel(), answerLater });
  emit(first);
  // The page keeps the last that it hears, so "acked" must be out first: as the event, and as the request's reply.
  if (first.state === "acked") {
    setImmediate(() => {
      const waiting = held ?? [];
      held = null;
      for (const answer of waiting) answerLater(answer);
    });
  }
  return first;
}

async function executeWatchtowerCommand(command: WatchtowerCommand, setting: Setting) {
  const { state, result } = await dispatchWatchtowerCommand(command, setting);
  const label = state !== "acked" && { machine_label: setting.machineLabel || null };
  return { commandId: command.commandId, state, result: { ...result, ...label } };
}

async function dispatchWatchtowerCommand(command: WatchtowerCommand, setting: Setting): Promise<Answer> {
  const { commandId, verb, expiresAt } = command;
  try {
    const args = parseCommandArgs(command.args);
    if (!commandTargetsThisMachine(args, setting.machineLabel)) return failed("not_target_machine");
    if (commandExpired(expiresAt, Date.now())) return failed("expired");
    if (!Object.hasOwn(VERBS, verb)) return failed("unknown_verb");
    return await VERBS[verb as WatchtowerCommandVerb]({
      ...setting,
      commandId,
      args,
      expiresAtMs: expiryMs(expiresAt),
    });
  } catch (error) {
    return failed("internal", { detail: messageOf(error).slice(0, 200) });
  }
}

function emit(result: WatchtowerCommandResult): void {
  despite("watchtower", "a command's result was not sent", () => broadcast(IPC.WATCHTOWER_COMMAND_RESULT, result));
}

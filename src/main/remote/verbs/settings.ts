// The two settings that can be changed from afar.

import { numberIn } from "../../../shared/json.ts";
import { log, messageOf } from "../../base/log.ts";
import { setEngineWarmupEnabled } from "../../engine/warmup/engineWarmup.ts";
import { setAppUpdatePollHours } from "../../updates/program/appUpdates.ts";
import { engineWarmupEnabledArg } from "../arguments.ts";
import { type Answer, type Call, done, failed } from "../verb.ts";

export function setPollHours({ args }: Call): Answer {
  const hours = numberIn(args.hours) ?? 0;
  return hours > 0 ? done({ applied_hours: setAppUpdatePollHours(hours) }) : failed("bad_hours");
}

export function setEngineWarmup({ args }: Call): Answer {
  const wanted = engineWarmupEnabledArg(args.enabled);
  if (wanted === null) return failed("bad_enabled");
  try {
    const { enabled, effective, stoppedRunning } = setEngineWarmupEnabled(wanted);
    return done({ engine_warmup: onOrOff(enabled), effective: onOrOff(effective), stopped_running: stoppedRunning });
  } catch (error) {
    log("watchtower", `the warm-up switch was not stored: ${messageOf(error)}`);
    return failed("persist_failed");
  }
}

function onOrOff(flag: boolean): string {
  return flag ? "on" : "off";
}

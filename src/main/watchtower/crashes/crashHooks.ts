import { app } from "electron";
import { log } from "../../base/log.ts";
import { reportWatchtowerIncident } from "../incidents/reportIncident.ts";
import { extractTraceFramesFromStack } from "../incidents/traceFrames.ts";

/** Reports what breaks in the program and its pages. After an error that nobody caught the program goes on running. */
export function installWatchtowerCrashHandlers(): void {
  // Whoever started the program may have closed its streams. A line that can't be written is no crash: the report of
  // it would write the next one.
  for (const stream of [process.stderr, process.stdout]) stream.on("error", () => {});

  process.on("uncaughtException", (error) => {
    reportMainCrash("uncaughtException", error, { name: "Error", reason: "uncaught_exception" });
  });
  process.on("unhandledRejection", (reason) => {
    reportMainCrash("unhandledRejection", reason, { name: "UnhandledRejection", reason: "unhandled_rejection" });
  });
  app.on("render-process-gone", (_event, _page, { reason, exitCode }) => {
    if (!endedOnPurpose(reason)) {
      reportCrash("crash_renderer", "RenderProcessGone", `${reason}_exit_${exitCode}`);
    }
  });
  app.on("child-process-gone", (_event, { type, reason }) => {
    if (!endedOnPurpose(reason)) reportCrash("crash_child", "ChildProcessGone", `${type}_${reason}`);
  });
}

function endedOnPurpose(reason: string): boolean {
  return reason === "clean-exit" || reason === "killed";
}

function reportMainCrash(event: string, thrown: unknown, otherwise: { name: string; reason: string }): void {
  const { name, stack } = thrown instanceof Error ? thrown : { name: otherwise.name };
  evenIfBroken(() => log("watchtower", `${event}: ${stack || thrown}`));
  evenIfBroken(() =>
    reportCrash("crash_main", name || otherwise.name, otherwise.reason, extractTraceFramesFromStack(stack)),
  );
}

/** Anything can be thrown, also what has no text. An error in here would end the program. */
function evenIfBroken(step: () => void): void {
  try {
    step();
  } catch {
    // What could be said of the crash was said.
  }
}

function reportCrash(errorCode: string, exceptionClass: string, escalationReason: string, traceFrames?: string[]) {
  reportWatchtowerIncident({
    source: "tarnel",
    lane: "crash",
    errorCode,
    exceptionClass,
    escalationReason,
    traceFrames,
  });
}

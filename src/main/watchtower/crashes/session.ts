import { mkdirSync } from "node:fs";
import { app, crashReporter } from "electron";
import { userDataPath } from "../../base/files/folders.ts";
import { log } from "../../base/log.ts";
import { TARNEL_VERSION } from "../../base/texts/version.ts";
import { every, pause } from "../../base/time/timing.ts";
import { reportWatchtowerIncident } from "../incidents/reportIncident.ts";
import { crashDumpSince, pruneCrashDumps } from "./crashDumps.ts";
import { installWatchtowerCrashHandlers } from "./crashHooks.ts";
import { waitForRelay } from "./relay.ts";
import { beginSessionMarker, type PreviousSession } from "./sessionMarker.ts";

const SESSION_ALIVE_EVERY_MS = 60_000;
const RELAY_WAIT_MS = 3 * 60_000;

/**
 * Keeps watch over this run of the program, and reports the last one if it did not end as it should. Answers how to say
 * that this one does.
 */
export function watchSession(): () => void {
  const crashDumps = userDataPath("Crashpad");
  startCrashReporter(crashDumps);
  installWatchtowerCrashHandlers();

  const marker = beginSessionMarker(userDataPath("logs"), TARNEL_VERSION);
  const { previous } = marker;
  log("session", `start pid=${process.pid} version=${TARNEL_VERSION} ${describe(previous)}`);

  const stopTouching = every(SESSION_ALIVE_EVERY_MS, () => marker.touch());

  const dumped = previous !== null && crashDumpSince(crashDumps, previous.startedAtMs);
  const pruned = pruneCrashDumps(crashDumps);
  if (pruned > 0) log("session", `pruned ${pruned} crash dump(s) older than 14 days`);
  if (previous) void reportUncleanExit(previous, dumped);
  return () => {
    stopTouching();
    marker.markClean();
  };
}

/** Crash dumps stay on this computer. */
function startCrashReporter(folder: string): void {
  try {
    mkdirSync(folder, { recursive: true });
    app.setPath("crashDumps", folder);
    crashReporter.start({ uploadToServer: false });
  } catch (error) {
    log("watchtower", `crash reporter not started: ${error}`);
  }
}

function describe(previous: PreviousSession | null): string {
  if (!previous) return "previous=clean";
  return `previous=unclean prev-version=${plainVersion(previous)} prev-uptime-ms=${previous.uptimeMs ?? "unknown"}`;
}

async function reportUncleanExit(previous: PreviousSession, dumped: boolean): Promise<void> {
  await waitForRelay(RELAY_WAIT_MS);
  await pause(2000);
  reportWatchtowerIncident({
    source: "tarnel",
    errorCode: "tarnel_unclean_exit",
    lane: "crash",
    escalationReason: uncleanExitReason(previous, dumped),
    durationMs: previous.uptimeMs ?? undefined,
  });
}

function uncleanExitReason(previous: PreviousSession, dumped: boolean): string {
  return `prev_${plainVersion(previous).slice(0, 20)}_${dumped ? "dump" : "nodump"}`;
}

function plainVersion({ version }: PreviousSession): string {
  return version?.replace(/[^\d.]/g, "") || "unknown";
}

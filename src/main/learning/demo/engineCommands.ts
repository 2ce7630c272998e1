// The engine's "demo" commands. They run beside the person's work: nobody shields them, and the recorders go on.
import type { ChildProcess } from "node:child_process";
import { pause } from "../../base/time/timing.ts";
import { CUAUnavailableError } from "../../engine/errors.ts";
import { envForRecorder } from "../../engine/gates/agentActivity.ts";
import { backgroundCuaGate, runtimeHealthyForBackground } from "../../engine/gates/backgroundGate.ts";
import { parseLastJsonObject } from "../../engine/output/result.ts";
import { noteCancelledChild } from "../../engine/process/children.ts";
import { type CuaRunOptions, runCUACommand } from "../../engine/run/command.ts";
import { killProcessTree } from "../../platform/processes.ts";
import { type Fields, readJsonLines } from "../engineValues.ts";

const MAX_RECORDING_MS = 30 * 60_000;
const SWEEP_ATTEMPTS = 3;

/** How long a recorder gets to end after a stop or a kill. */
export const CHILD_SETTLE_MS = 10_000;

export interface RecorderOutcome {
  exitCode: number | null;
  /** It was ended from outside. On Windows such a child has no signal. */
  cancelled: boolean;
  err: unknown;
  lastJson: Fields | null;
}

export interface DemoRecorder {
  /** Its first line that names a demo. */
  descriptor: Promise<Fields>;
  /** Never fails. */
  settled: Promise<RecorderOutcome>;
  kill(): void;
}

export function launchRecorder(pmsId: string, what: string[], onLine: (line: Fields) => void): DemoRecorder {
  const descriptor = Promise.withResolvers<Fields>();
  let described = false;
  let killed = false;
  let child: ChildProcess | undefined;

  function kill(): void {
    killed = true;
    if (!child) return;
    // Else its end would be filed as a failure of the engine.
    noteCancelledChild(child, "user");
    killProcessTree(child);
  }

  function takeLine(line: Fields): void {
    if (described) onLine(line);
    else if ("demo_id" in line) descriptor.resolve(line);
    described ||= "demo_id" in line;
  }

  const settled = runBesidePerson(["demo", "start", "--pms", pmsId, ...what], {
    task: "demo-record",
    pmsId,
    timeoutMs: MAX_RECORDING_MS,
    envOverride: envForRecorder(),
    onChildSpawned(spawned) {
      child = spawned;
      readJsonLines(child, takeLine);
      if (killed) kill();
    },
  }).then(
    ({ exitCode, signal, cancelled, stdout }) => {
      return { exitCode, cancelled: Boolean(signal ?? cancelled), err: null, lastJson: parseLastJsonObject(stdout) };
    },
    (err) => ({ exitCode: null, cancelled: false, err, lastJson: null }),
  );
  return { descriptor: descriptor.promise, settled, kill };
}

interface DemoCliOptions extends Pick<CuaRunOptions, "timeoutMs" | "stop" | "envOverride" | "onChildSpawned"> {
  task: string;
  pmsId: string;
}

export async function runDemoCli(args: string[], options: DemoCliOptions): Promise<Fields> {
  const { stdout, exitCode } = await runBesidePerson(args, options);
  const result = parseLastJsonObject(stdout);
  if (!result) throw new Error(`demo CLI '${args.slice(0, 2).join(" ")}' printed no JSON result (exit ${exitCode})`);
  return result;
}

/** Gives the engine the occasion to clear stale sessions away; its list isn't read. Never fails. */
export async function gatedDemoSweep(pmsId: string, timeoutMs: number): Promise<void> {
  if (!(await runtimeHealthyForBackground())) return;
  for (let attempt = 1; attempt <= SWEEP_ATTEMPTS; attempt += 1) {
    const slot = backgroundCuaGate.tryAcquire();
    if (slot.ok) {
      return runDemoCli(["demo", "list"], { task: "demo-sweep", pmsId, timeoutMs }).then(
        () => slot.release({ ok: true }),
        (error) => slot.release({ ok: false, spawnError: error instanceof CUAUnavailableError }),
      );
    }
    if (slot.reason === "cooldown") return;
    await pause(Math.min(slot.retryInMs + 250, 60_000));
  }
}

function runBesidePerson(args: string[], { task, pmsId, ...options }: DemoCliOptions) {
  const watchtower = { task, pmsId, lane: "teach_demo" };
  return runCUACommand(args, { ...options, suspendShadowCapture: false, watchtower });
}

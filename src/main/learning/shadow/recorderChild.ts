// One life of the shadow recorder: the child, what its lines say, and whether it still beats.
import { app } from "electron";
import { numberIn, textOr } from "../../../shared/json.ts";
import { log } from "../../base/log.ts";
import { every } from "../../base/time/timing.ts";
import { agentActivityInFlight, envForRecorder } from "../../engine/gates/agentActivity.ts";
import { backgroundCuaGate } from "../../engine/gates/backgroundGate.ts";
import { cuaEnvForAvailability } from "../../engine/handOff/presence.ts";
import { Tail } from "../../engine/output/Tail.ts";
import { registerRuntimeChild } from "../../engine/process/children.ts";
import { endOf } from "../../engine/process/ending.ts";
import { engineChildEnvironment } from "../../engine/process/environment.ts";
import { resolveCUARuntime } from "../../engine/process/runtime.ts";
import { spawnEngine } from "../../engine/process/spawnEngine.ts";
import { killProcessTree } from "../../platform/processes.ts";
import { type Fields, readJsonLines } from "../engineValues.ts";
import { noteCapturedEvents } from "./mining.ts";
import { requestPromptMine } from "./miningSchedule.ts";
import { recorderStatus } from "./state.ts";

const RECORDER_LIVENESS_CHECK_MS = 60_000;
const RECORDER_HEARTBEAT_STALE_MS = 30 * 60_000;
const STDERR_TAIL_CHARS = 1500;

export interface RecorderEnd {
  exitCode: number | null;
  signal: string | null;
  stderrTail: string;
  livedMs: number;
}

/** Throws when there is no engine to start. */
export function spawnRecorder(): { kill(): void; ended: Promise<RecorderEnd> } {
  const runtime = resolveCUARuntime();
  const env = { ...engineChildEnvironment(runtime), ...envForRecorder(), ...mockSoftware() };
  const child = spawnEngine(runtime, ["shadow", "record"], env, ["ignore", "pipe", "pipe"]);
  const spawnedAt = performance.now();
  let beatAt = spawnedAt;
  const kill = () => killProcessTree(child);
  registerRuntimeChild(child);

  const readLastLine = readJsonLines(child, (line) => {
    if (line.event === "heartbeat") beatAt = performance.now();
    takeLine(line);
  });
  const stderr = new Tail(STDERR_TAIL_CHARS);
  child.stderr?.setEncoding("utf8").on("data", (text: string) => stderr.add(text));
  child.once("error", ({ message }) => stderr.add(`spawn error: ${message}`));

  const stopWatching = every(RECORDER_LIVENESS_CHECK_MS, () => {
    if (agentActivityInFlight() || performance.now() - beatAt <= RECORDER_HEARTBEAT_STALE_MS) return;
    const minutes = RECORDER_HEARTBEAT_STALE_MS / 60_000;
    log("shadow-recorder", `no heartbeat for ${minutes}+ min — killing the wedged recorder tree`);
    kill();
  });

  const ended = endOf(child).then(({ exitCode, signal }) => {
    stopWatching();
    readLastLine();
    return { exitCode, signal, stderrTail: stderr.text.trim(), livedMs: performance.now() - spawnedAt };
  });
  return { kill, ended };
}

/** The recorder watches practice software alone. A developer's is a page in one of our own windows. */
function mockSoftware(): NodeJS.ProcessEnv {
  const allowed = !app.isPackaged || process.env.CORVANE_TARNEL_ALLOW_MOCK === "1";
  return allowed ? cuaEnvForAvailability("mock") : {};
}

function takeLine(line: Fields): void {
  const events = numberIn(line.events) ?? 0;
  const sessionFile = textOr(line.session_file, recorderStatus.sessionFile);
  const note = (news: Partial<typeof recorderStatus>) => Object.assign(recorderStatus, news);
  switch (line.event) {
    case "recorder_started":
      note({ running: true, sinceTs: Date.now(), events: 0, suspended: false, lastError: null, downReason: null });
      note({ sessionFile: textOr(line.session_file, null) });
      noteCapturedEvents(0);
      backgroundCuaGate.noteSuccess();
      break;
    case "heartbeat":
      note({ running: true, events, sessionFile, suspended: line.suspended === true, lastHeartbeatTs: Date.now() });
      noteCapturedEvents(events);
      break;
    case "rotated":
      note({ sessionFile });
      noteCapturedEvents(0);
      requestPromptMine("session-rotated");
      break;
    case "recorder_stopped":
      note({ events });
      if (events > 0) requestPromptMine("recorder-stopped");
      break;
  }
}

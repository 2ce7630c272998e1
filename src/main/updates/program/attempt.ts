// One try of a lane at installing what is staged, from the notice to the quit.
import { log, messageOf } from "../../base/log.ts";
import { pause } from "../../base/time/timing.ts";
import { INSTALL_QUIT_WATCHDOG_MS, type WhyNot } from "../installer/quitToInstall.ts";

const UPDATE_NOTICE_MS = 8000;

export type Lane = "night" | "person";

export interface AttemptDeps {
  /** Those that run from the engine's runtime for as long as nobody stops them. */
  stopRecorders(): Promise<unknown>;
  startRecorder(): void;
  /** The runtime's interpreters, whoever started them; null when that can't be told. */
  runtimeProcessesAlive(): number | null;
  runtimeChildCount(): number;
  /** Whether the staged installer is on disk as it was checked. */
  installerReady(): Promise<boolean>;
  quitAndInstall(lane: Lane, whyNot: () => WhyNot): Promise<WhyNot>;
}

/** What the attempt asks of its lane, and tells it. */
interface LaneAtWork {
  lane: Lane;
  /** Why it must not install now. */
  gate(): string | null;
  isStillStaged(): boolean;
  started(): void;
}

/** Answers only when the program goes on running: with the reason, and the recorder back at work. */
export async function attemptInstall(deps: AttemptDeps, at: LaneAtWork): Promise<string> {
  await pause(UPDATE_NOTICE_MS);
  const closed = at.gate();
  if (closed) return closed;
  try {
    await deps.stopRecorders();
    return await install(deps, at);
  } catch (error) {
    log("app-update", `install failed (${at.lane} lane): ${messageOf(error).slice(0, 160)}`);
    return "install_failed";
  } finally {
    deps.startRecorder();
  }
}

async function install(deps: AttemptDeps, at: LaneAtWork): Promise<string> {
  // Reading the installer takes a while, so it comes before all that may change meanwhile.
  const ready = await deps.installerReady().catch(() => false);
  if (deps.runtimeProcessesAlive() !== 0 || deps.runtimeChildCount() > 0) return "runtime_locked";
  const whyNot = () => at.gate() ?? (ready && at.isStillStaged() ? null : "installer_missing");
  const reason = whyNot();
  if (reason) return reason;

  const refusal = await deps.quitAndInstall(at.lane, whyNot);
  if (refusal === "page_refused") return "busy";
  if (refusal === "not_started") throw new Error("the installer did not start");
  if (refusal) return refusal;
  at.started();
  await pause(INSTALL_QUIT_WATCHDOG_MS);
  log("app-update", "still running long after quitAndInstall — the install did not start; releasing");
  return "install_did_not_start";
}

import type { ChildProcess } from "node:child_process";
import { join } from "node:path";
import type { AutoTicketReport } from "../../../shared/runs/failure.ts";
import { despite } from "../../base/despite.ts";
import { chartsTempDir, discardFiles } from "../../base/files/folders.ts";
import { installId } from "../../base/installId.ts";
import { getSettings } from "../../base/settings.ts";
import { desktop } from "../../platform/desktop.ts";
import { watchtowerDiagnosticRecordingsEnabled } from "../../watchtower/consentGates.ts";
import { beginRunJournal, type RunJournalHandle } from "../../watchtower/journal/runJournal.ts";
import { CUATimeoutError, CUAUnavailableError } from "../errors.ts";
import { beginAgentActivity, endAgentActivity } from "../gates/agentActivity.ts";
import { isRepairCommitting } from "../gates/repairCommit.ts";
import { watchPersonAfterRun } from "../handOff/postRun.ts";
import { type RunWatch, unwatched, watchScreenRun } from "../ports.ts";
import { type CancelReason, enterRun, type InflightRun, leaveRun } from "../process/children.ts";
import { type RunEnd, untilEnd } from "../process/ending.ts";
import { engineCommandEnvironment } from "../process/environment.ts";
import { type CuaRuntime, resolveCUARuntime } from "../process/runtime.ts";
import { spawnEngine } from "../process/spawnEngine.ts";
import { cancelEngineWarmup } from "../warmup/engineWarmup.ts";
import { openCloudLane } from "./cloudLane.ts";
import { fileRun, reportEngineIncident } from "./ending/fileRun.ts";
import { classifyWatchdogOutcome, failureOf, hasBrokenOff, type RunLabels } from "./ending/outcome.ts";
import { Hearing } from "./Hearing.ts";
import { noteScreenRun, takePostRunLines } from "./runTrace.ts";

export interface CuaRunOptions {
  timeoutMs?: number;
  /** Ends this run alone, as cancelled by "user". */
  stop?: AbortSignal;
  /** Wins over all else that the engine is told, except where its own files are. */
  envOverride?: Record<string, string>;
  /** False for commands that run beside a person's work: nobody watches them, and the recorders go on. */
  suspendShadowCapture?: boolean;
  /** How journals and incidents name the run. */
  watchtower?: Partial<RunLabels>;
  onJournalRunId?(runId: string): void;
  /** Hands over the writer of the run's kept standard error, before the engine starts. */
  onTarnelTraceSink?(append: (text: string) => void): void;
  onChildSpawned?(child: ChildProcess): void;
  /** Every line of standard error that isn't taken by those who watch the run. */
  onStderrLine?(line: string): void;
  /** Whether the run was ended because the PMS window had gone. */
  watchdogKilled?(): boolean;
  onBeforeJournalFinish?(run: FinishedRun): void;
  /** Called once: after the answer when a failure is filed, else with null as the run ends. */
  onRunFailureReport?(report: AutoTicketReport | null): void;
}

interface FinishedRun {
  append(text: string): void;
  stdout: string;
  exitCode: number | null;
  signal: string | null;
  timedOut: boolean;
  cancelled: boolean;
}

export interface CuaRunResult {
  /** -1 when there is none. */
  exitCode: number;
  signal: string | null;
  stdout: string;
  /** The last 65,536 characters. */
  stderr: string;
  /** Why the program itself ended the run, if it did. */
  cancelled: CancelReason | null;
  /** Its time limit ended it. What it had printed by then counts for nothing. */
  timedOut: boolean;
  /** Nobody knows how far it got. */
  brokeOff: boolean;
}

const NOT_STARTED = { exitCode: -1, signal: null, stdout: "", stderr: "", timedOut: false, brokeOff: false };

const DEFAULT_TIMEOUT_MS = 5 * 60_000;

const COMMANDS_OFF_SCREEN = new Set([
  "doctor",
  "selftest",
  "probe",
  "list-profiles",
  "list-tasks",
  "skills",
  "clinic-config",
  "write-policy",
  "shadow",
  "probe-coverage",
]);

/**
 * Runs one engine command and answers when its process has ended, whatever its exit code. Rejects when the engine
 * can't be started, and when the time limit passes.
 */
export async function runCUACommand(args: string[], options: CuaRunOptions = {}): Promise<CuaRunResult> {
  const run = await runCUAWork(args, options);
  if (run.timedOut) throw new CUATimeoutError(args, options.timeoutMs ?? DEFAULT_TIMEOUT_MS);
  return run;
}

/** The same for work that may change something: however it ended, its caller has to account for it. */
export async function runCUAWork(args: string[], options: CuaRunOptions = {}): Promise<CuaRunResult> {
  const run = enterRun(options.stop);
  const filing: Filing = { report: null };
  try {
    refuseDuringRepair();
    const labels = { lane: "cli", task: args[0] ?? "run", ...options.watchtower };
    const runtime = findRuntime(labels);
    const cloudLane = await openCloudLane();
    try {
      refuseDuringRepair();
      if (run.cancelled) return { ...NOT_STARTED, cancelled: run.cancelled };
      return await runEngine(args, options, { run, labels, runtime, cloudLane: cloudLane.env, filing });
    } finally {
      cloudLane.close();
    }
  } finally {
    leaveRun(run);
    const tell = (report: AutoTicketReport | null) =>
      heed("onRunFailureReport", () => options.onRunFailureReport?.(report));
    if (filing.report) void filing.report.then(tell);
    else tell(null);
  }
}

/** The report of a run that failed. The run's answer doesn't wait for it. */
interface Filing {
  report: ReturnType<typeof fileRun>;
}

function refuseDuringRepair(): void {
  if (isRepairCommitting()) {
    throw new CUAUnavailableError("Corvane is finishing a repair of its installation. Please try again in a minute.");
  }
}

function findRuntime(labels: RunLabels): CuaRuntime {
  try {
    return resolveCUARuntime();
  } catch (error) {
    reportEngineIncident(labels, { errorCode: "cua_unavailable" });
    throw error;
  }
}

interface Prepared {
  run: InflightRun;
  labels: RunLabels;
  runtime: CuaRuntime;
  cloudLane: Record<string, string>;
  filing: Filing;
}

async function runEngine(args: string[], options: CuaRunOptions, prepared: Prepared): Promise<CuaRunResult> {
  const { run, labels, runtime, cloudLane, filing } = prepared;
  const { timeoutMs = DEFAULT_TIMEOUT_MS, envOverride = {}, suspendShadowCapture = true } = options;
  const startedAt = Date.now();
  const journal = openJournal(args, labels, options);
  const watch =
    suspendShadowCapture && !COMMANDS_OFF_SCREEN.has(args[0] ?? "") ? openWatch(labels, journal) : unwatched;
  const heard = new Hearing({
    onStderr: journal.appendStderr,
    takeLine: watch.takeLine,
    onLine: (line) => heed("onStderrLine", () => options.onStderrLine?.(line)),
  });

  if (suspendShadowCapture) {
    cancelEngineWarmup("run");
    beginAgentActivity();
  }
  const end = await untilEnd(() => {
    const env = engineCommandEnvironment(runtime, {
      watch: watch.env,
      cloudLane,
      override: envOverride,
      unlessSet: { CORVANE_WT_STAGE_DIR: journal.stageDir ?? undefined, CORVANE_INSTALL_ID: installId() },
    });
    const child = spawnEngine(runtime, args, env);
    run.child = child;
    heard.listenTo(child);
    heed("onChildSpawned", () => options.onChildSpawned?.(child));
    return child;
  }, timeoutMs);
  if (suspendShadowCapture) endAgentActivity();
  heard.close();
  // An engine that was ended in the middle of a click would leave the person a button or a key that stays pressed.
  if (heard.isActing) desktop().releaseHeldInput();
  watch.end();

  filing.report = recordEnd(end, { heard, journal, labels, startedAt, personEnded: run.cancelled !== null, options });
  if (end.spawnError) throw new CUAUnavailableError(end.spawnError);
  const ended = {
    exitCode: end.exitCode ?? -1,
    signal: end.signal,
    stdout: end.timedOut ? "" : heard.stdout,
    stderr: heard.stderr,
    cancelled: run.cancelled,
    timedOut: end.timedOut,
  };
  return { ...ended, brokeOff: hasBrokenOff(ended) };
}

interface EndedRun {
  heard: Hearing;
  journal: RunJournalHandle;
  labels: RunLabels;
  startedAt: number;
  personEnded: boolean;
  options: CuaRunOptions;
}

/** Closes the journal, and in the same turn begins to file the run. */
function recordEnd(
  end: RunEnd,
  { heard, journal, labels, startedAt, personEnded, options }: EndedRun,
): Filing["report"] {
  const { exitCode, signal, timedOut, spawnError } = end;
  const watchdogKilled = options.watchdogKilled?.() ?? false;
  const outcome = classifyWatchdogOutcome({
    signal,
    timedOut,
    spawnError: spawnError !== undefined,
    watchdogKilled,
    personEnded,
  });
  const failure = failureOf(end, outcome, heard);
  const { stdout, stderr, agenticLogPath, lane } = heard;
  const { cancelled } = outcome;
  heed("onBeforeJournalFinish", () =>
    options.onBeforeJournalFinish?.({ append: journal.appendStderr, stdout, exitCode, signal, timedOut, cancelled }),
  );
  journal.finish({ ...end, agenticLogPath, errorCode: failure?.errorCode });
  const durationMs = Date.now() - startedAt;
  return fileRun({ runId: journal.runId, labels, failure, exitCode, durationMs, stdout, stderr, lane });
}

function openJournal(args: string[], labels: RunLabels, options: CuaRunOptions): RunJournalHandle {
  const journal = beginRunJournal(
    { ...labels, argv: args },
    { noStaging: !watchtowerDiagnosticRecordingsEnabled(getSettings()) },
  );
  for (const line of takePostRunLines()) journal.appendStderr(`${line}\n`);
  heed("onJournalRunId", () => options.onJournalRunId?.(journal.runId));
  heed("onTarnelTraceSink", () => options.onTarnelTraceSink?.(journal.appendStderr));
  return journal;
}

function openWatch(labels: RunLabels, journal: RunJournalHandle): RunWatch {
  noteScreenRun(journal.runId);
  const shieldFile = join(chartsTempDir(), `corvane_${labels.pmsId ?? "cua"}_${labels.task}_protect.json`);
  const watch = watchScreenRun({ protectFile: shieldFile, journal: journal.appendStderr });
  return {
    ...watch,
    end() {
      watch.end();
      watchPersonAfterRun();
      discardFiles(shieldFile, `${shieldFile}.tmp`);
    },
  };
}

/** A caller that fails while it is told something must not take the run down. */
function heed(name: string, call: () => void): void {
  despite("CUABackedAdapter", `${name} threw`, call);
}

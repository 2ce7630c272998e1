// The engine's part of a popular task: its command line, its lines as they come, and how it ended.
import { log } from "../../base/log.ts";
import { validateFocusTarget } from "../../engine/handOff/focus.ts";
import { parseLastJsonObject } from "../../engine/output/result.ts";
import { parseFieldObserved, parseLaneEvent } from "../../engine/output/stepLines.ts";
import { type CuaRunOptions, type CuaRunResult, runCUAWork } from "../../engine/run/command.ts";
import { engineAtLeast } from "../../engine/version/versionInfo.ts";
import type { WindowHandle } from "../../platform/contract.ts";
import { JobRun } from "../screen/JobRun.ts";
import type { PmsScreen } from "../screen/pmsScreen.ts";
import { StepTimeline } from "../screen/StepTimeline.ts";
import { buildArgs } from "./commandLine/buildArgs.ts";
import { chartReadTaskLabel } from "./commandLine/chartScope.ts";
import { gateParams } from "./commandLine/gates.ts";
import { parseJsonlRows } from "./ending/taskRows.ts";
import { EngineQuestions } from "./stream/EngineQuestions.ts";
import { withRememberedScope } from "./stream/rememberedScope.ts";
import type { TaskRun } from "./TaskRun.ts";
import { taskTimeoutMs } from "./taskKinds.ts";
import { runWindowWatchdog } from "./watchdog.ts";
import type { WindowTrace } from "./windowTrace.ts";

/** A journal's last lines are not worth holding the program up for more. */
const TRACE_JSONL_MAX_BYTES = 8 * 1024 * 1024;

export interface EngineEnd {
  output: CuaRunResult;
  /** The watchdog ended it. */
  windowClosed: boolean;
  /** The window that it worked in. */
  hwnd: WindowHandle | null;
}

export async function runTaskEngine(run: TaskRun, screen: PmsScreen, trace: WindowTrace): Promise<EngineEnd> {
  const { cfg, files } = run;
  const { taskId, pmsId, windowWatchdog } = cfg;
  const params = gateParams(taskId, withRememberedScope(cfg, run.params), engineAtLeast);
  const title = (withName: boolean) =>
    `${cfg.displayName}: ${chartReadTaskLabel(taskId, params, { withName }) ?? run.label}`;
  run.startedAtMs = Date.now();
  run.tell({ kind: "status", text: title(false) });

  await screen.takeMouse();
  const hwnd = checkedWindow(screen.hwnd, trace);
  const timeline = startTimeline(run, screen, title(true));
  const args = buildArgs({ ...cfg, params: files.write(params) }, files.rows, hwnd);
  const questions = new EngineQuestions(run, screen, timeline);
  const read = (line: string) => questions.take(line) || takeNote(run, screen, line) || timeline.read(line);
  const checksFor = run.startedByPerson && !cfg.unattended ? run.coreJob : null;
  run.job = new JobRun({ taskId, pmsId, timeline, trialPrefId: cfg.trialPrefId, checksFor, teachable: true });
  let windowClosed = false;

  try {
    const output = await run.job.drive(screen, { env: taskEnvironment(run), read }, (options) =>
      runCUAWork(args, {
        ...options,
        ...journalOptions(run, trace),
        timeoutMs: taskTimeoutMs(taskId),
        watchdogKilled: () => windowClosed,
        onChildSpawned(engine) {
          options.onChildSpawned(engine);
          questions.listenTo(engine);
          trace.note("after shield-session, pre-spawn", hwnd);
          if (windowWatchdog?.kind !== "native") return;
          runWindowWatchdog(windowWatchdog, engine, {
            paused: () => screen.person.pauses,
            onAbsentRead: () => trace.note("watchdog absent-read", hwnd),
            onVanished: () => {
              windowClosed = true;
            },
          });
        },
      }),
    );
    return { output, windowClosed, hwnd };
  } finally {
    questions.close();
    screen.endSteps();
    logCorrectionInputs(run);
  }
}

/** An engine that is given a useless window fails; without one it looks for itself. */
function checkedWindow(focused: WindowHandle | null, trace: WindowTrace): WindowHandle | null {
  trace.note("after focus", focused);
  const verdict = focused === null ? "unknown" : validateFocusTarget(focused);
  trace.note("after validate", focused);
  if (verdict === "ok" || verdict === "unknown") return focused;
  log("popular", `dropping --focus-hwnd ${focused}: ${verdict} — spawning without a focus handle instead`);
  return null;
}

function startTimeline(run: TaskRun, screen: PmsScreen, title: string): StepTimeline {
  const timeline = new StepTimeline({
    id: "popular-task",
    title,
    showsTurns: true,
    show: screen.showSteps,
    tell: (delta) => run.tell(delta),
  });
  screen.showTaskName(title);
  timeline.start();
  return timeline;
}

/** Keeps what the run's end needs of a line; whether it was such a line. */
function takeNote(run: TaskRun, screen: PmsScreen, line: string): boolean {
  const field = parseFieldObserved(line);
  const lane = parseLaneEvent(line);
  if (field) run.noteField(field);
  if (lane) run.noteLane(lane);
  if (lane && run.overlayLane) screen.showLane(run.overlayLane);
  return field !== null || lane !== null;
}

function taskEnvironment({ cfg, files }: TaskRun): Record<string, string> {
  return {
    CORVANE_CUA_STREAM_DELTAS: "1",
    CORVANE_ENABLE_ASK_USER: "1",
    CORVANE_CUA_ANSWER_FILE: files.answer,
    ...(cfg.attended && { CORVANE_RUN_ATTENDED: "1" }),
  };
}

function journalOptions(run: TaskRun, windowTrace: WindowTrace): CuaRunOptions {
  const { taskId, pmsId, trace } = run.cfg;
  return {
    watchtower: { task: taskId, pmsId, lane: "popular_task" },
    onTarnelTraceSink: windowTrace.writeTo,
    onJournalRunId(id) {
      run.journalRunId = id;
      trace?.onRunId?.(id);
    },
    onBeforeJournalFinish({ append, stdout, ...end }) {
      if (!trace?.postRunLines) return;
      const { success, partial } = parseLastJsonObject(stdout) ?? {};
      const lines = trace.postRunLines({
        ...end,
        rows: run.files.rows ? parseJsonlRows(taskId, run.files.rows, TRACE_JSONL_MAX_BYTES) : [],
        ...(typeof success === "boolean" && { success }),
        ...(typeof partial === "boolean" && { partial }),
      });
      for (const line of lines.filter(Boolean)) append(`${line.trimEnd()}\n`);
    },
  };
}

function logCorrectionInputs({ cfg, observed, job }: TaskRun): void {
  const fields = observed.map(({ key, options }) => `${key}(${options.length})`);
  const prefs = job?.prefsInEffect ?? [];
  if (fields.length + prefs.length === 0) return;
  log(`cua-${cfg.taskId}`, `correction inputs: fields=[${fields}] prefs=[${prefs}]`);
}

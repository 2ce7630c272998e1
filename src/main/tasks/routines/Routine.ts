import type { z } from "zod";
import type { routine } from "../../../shared/channels/clinic/runs.ts";
import type { PopularTaskResult, RunDelta } from "../../../shared/runs/popularTasks.ts";
import { log, messageOf } from "../../base/log.ts";
import { runStoppedBy } from "../popular/callScope.ts";
import type { TaskParams } from "../popular/commandLine/params.ts";
import { type DeltaSender, followRun, sendDelta } from "../popular/stream/popularTaskEvents.ts";

export type RoutineBrief = z.infer<typeof routine>;

/** A routine can name no other task, and so never writes. */
type ReadOnlyTask = "sync-calendar" | "read-chart";
type RunTask = (taskId: ReadOnlyTask, params: TaskParams, runId?: string) => Promise<PopularTaskResult>;

/** What came of one of a routine's runs. */
export interface RoutineRun {
  /** Null when the run couldn't be made. */
  result: PopularTaskResult | null;
  /** It went well, and nothing cut it short. */
  succeeded: boolean;
  /** It wanted more steps than the brief allows. */
  capped: boolean;
  asked: boolean;
}

/** One brief at work: its runs go one after another, under its time limit and its cap on steps, and stop no other. */
export class Routine implements Disposable {
  steps = 0;
  /** That of the last run that left one. */
  receiptId: string | undefined;
  readonly brief: RoutineBrief;
  readonly #runTask: RunTask;
  readonly #page: DeltaSender;
  readonly #timeLimit = new AbortController();
  readonly #timer: NodeJS.Timeout;

  constructor(brief: RoutineBrief, runTask: RunTask, page: DeltaSender) {
    this.brief = brief;
    this.#runTask = runTask;
    this.#page = page;
    this.#timer = setTimeout(() => this.#timeLimit.abort(), brief.timeoutMs);
  }

  get timedOut(): boolean {
    return this.#timeLimit.signal.aborted;
  }

  tell(delta: RunDelta): void {
    sendDelta(this.#page, { ...delta, runId: this.brief.runId });
  }

  /** For work that begins a run of its own, without steps to count. */
  withinTimeLimit<T>(work: () => Promise<T>): Promise<T> {
    return runStoppedBy(this.#timeLimit.signal, work);
  }

  async run(taskId: ReadOnlyTask, params: TaskParams, name: string): Promise<RoutineRun> {
    const { runId, stepCap } = this.brief;
    const cap = new AbortController();
    let steps = 0;
    let asked = false;
    const relay: DeltaSender = {
      isDestroyed: () => false,
      send: (_, delta) => {
        if (delta.kind === "question") asked = true;
        if (delta.kind === "step" && delta.phase === "start") steps += 1;
        if (steps > stepCap) cap.abort();
        else if (delta.kind !== "done") this.tell(delta);
      },
    };
    const stop = AbortSignal.any([cap.signal, this.#timeLimit.signal]);
    const result = await followRun(`${runId}:${name}`, relay, (id) =>
      runStoppedBy(stop, () => this.#runTask(taskId, params, id)),
    ).catch((error) => {
      log("routine", `${taskId} could not run: ${messageOf(error)}`);
      return null;
    });
    this.steps += Math.min(steps, stepCap);
    this.receiptId = result?.receiptId ?? this.receiptId;
    const succeeded = result?.success === true && result.dateVerified !== false && !stop.aborted;
    return { result, succeeded, capped: cap.signal.aborted, asked };
  }

  [Symbol.dispose](): void {
    clearTimeout(this.#timer);
  }
}

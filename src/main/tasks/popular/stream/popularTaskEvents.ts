// Which page follows which run: it alone hears the run's deltas, and it alone may answer its questions.
import { IPC } from "../../../../shared/channels/index.ts";
import type { PopularTaskDelta } from "../../../../shared/runs/popularTasks.ts";
import { log } from "../../../base/log.ts";
import { type MergedBursts, mergeBursts } from "../../../overlay/bursts.ts";
import { presses } from "../../../overlay/waits/presses.ts";

/** A page, or whoever passes deltas on to one. */
export interface DeltaSender {
  isDestroyed(): boolean;
  send(channel: string, delta: PopularTaskDelta): void;
}

/** A page may keep every thought, so only a flood loses some. */
const THOUGHTS_PER_BURST = 50;

const runs = new Map<
  string,
  { sender: DeltaSender; deltas: MergedBursts<PopularTaskDelta>; questionPending: boolean }
>();

/** False when another has this id. The run must then go without it, or its deltas would reach that other. */
export function registerPopularTaskRun(runId: string, sender: DeltaSender): boolean {
  if (runs.has(runId)) {
    log("popularTaskEvents", `refusing to overwrite in-flight runId ${runId}`);
    return false;
  }
  const deltas = mergeBursts((delta: PopularTaskDelta) => sendDelta(sender, delta), {
    perBurst: THOUGHTS_PER_BURST,
    isFleeting: ({ kind }) => kind === "thought",
  });
  runs.set(runId, { sender, deltas, questionPending: false });
  return true;
}

export function unregisterPopularTaskRun(runId: string): void {
  runs.get(runId)?.deltas.flush();
  runs.delete(runId);
}

/** Lets `sender` follow the run that `work` begins. `work` gets the id to run under: none, when another has it. */
export async function followRun<T>(
  runId: string | undefined,
  sender: DeltaSender,
  work: (runId: string | undefined) => Promise<T>,
): Promise<T> {
  if (runId === undefined) return work(undefined);
  if (!registerPopularTaskRun(runId, sender)) {
    log("runCuaPopularTask", `runId ${runId} already in flight; streaming disabled for this run`);
    return work(undefined);
  }
  try {
    return await work(runId);
  } finally {
    unregisterPopularTaskRun(runId);
  }
}

export function emitPopularTaskDelta(delta: PopularTaskDelta): void {
  const run = runs.get(delta.runId);
  if (!run) return;
  if (delta.kind === "question" || delta.kind === "question_resolved") run.questionPending = delta.kind === "question";
  run.deltas.send(delta);
}

export function sendDelta(sender: DeltaSender, delta: PopularTaskDelta): void {
  try {
    if (!sender.isDestroyed()) sender.send(IPC.EVENT_POPULAR_TASK_DELTA.name, delta);
  } catch {
    // The page went away just now, and the run goes on without it.
  }
}

/** The page's answer joins the wait for the overlay's; whether it was taken. */
export function answerPopularTask(runId: string, choice: string, sender: DeltaSender): boolean {
  const run = runs.get(runId);
  if (!run?.questionPending || run.sender !== sender) return false;
  presses.emit("answer", choice);
  return true;
}

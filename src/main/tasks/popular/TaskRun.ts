import { FIELD_OBSERVED_FIELDS_MAX } from "../../../shared/channels/clinic/automation.ts";
import { type CoreJobIdentity, coreJobFor } from "../../../shared/runs/coreJobs.ts";
import { type CuaLane, type LaneChip, laneForOverlay } from "../../../shared/runs/lane.ts";
import type { RunDelta } from "../../../shared/runs/popularTasks.ts";
import type { FieldObserved } from "../../engine/output/stepLines.ts";
import type { JobRun } from "../screen/JobRun.ts";
import { isRendererInvokeActive } from "./callScope.ts";
import type { TaskParams } from "./commandLine/params.ts";
import type { PopularTaskRunConfig } from "./config.ts";
import { SideFiles } from "./SideFiles.ts";
import { emitPopularTaskDelta } from "./stream/popularTaskEvents.ts";
import { humanTaskLabel } from "./taskKinds.ts";

/** One popular task from its admission to its final step: what was asked, and what has become known since. */
export class TaskRun {
  readonly cfg: PopularTaskRunConfig;
  /** The caller's, and what the skill library and the engine have said of the workflow. */
  readonly params: TaskParams;
  readonly startedByPerson: boolean;
  readonly files: SideFiles;
  /** When the run got the screen, and when it began to wait for a person instead of working. */
  startedAtMs = Date.now();
  workEndedAtMs: number | null = null;
  /** Both are there once the engine has started. */
  job: JobRun | null = null;
  journalRunId: string | null = null;
  /** What the engine calls the run, by its receipt. */
  engineJobId: string | null = null;
  lane: CuaLane | null = null;
  readonly #observed = new Map<string, FieldObserved>();

  constructor(cfg: PopularTaskRunConfig, params: TaskParams) {
    this.cfg = cfg;
    this.params = { ...params };
    this.startedByPerson = cfg.runId !== undefined || isRendererInvokeActive();
    this.files = new SideFiles(cfg.pmsId, cfg.taskId, params);
  }

  get label(): string {
    return humanTaskLabel(this.cfg.taskId, this.params);
  }

  get coreJob(): CoreJobIdentity | null {
    return coreJobFor(this.cfg.taskId, this.params);
  }

  get overlayLane(): LaneChip | null {
    return this.lane && laneForOverlay(this.lane);
  }

  /** The form fields that the engine met, each as it last saw it. */
  get observed(): FieldObserved[] {
    return [...this.#observed.values()];
  }

  tell(delta: RunDelta): void {
    const { runId } = this.cfg;
    if (runId !== undefined) emitPopularTaskDelta({ runId, ...delta });
  }

  /** Work that was asked for in free words is, from here on, the workflow that the engine files it under. */
  noteLane(lane: CuaLane): void {
    this.lane = lane;
    if (this.cfg.taskId === "do-task" && lane.task) this.params.skillTaskId = lane.task;
  }

  noteField(field: FieldObserved): void {
    const hasRoom = this.#observed.has(field.key) || this.#observed.size < FIELD_OBSERVED_FIELDS_MAX;
    if (hasRoom) this.#observed.set(field.key, field);
  }
}

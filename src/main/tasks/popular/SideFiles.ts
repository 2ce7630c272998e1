import { randomBytes } from "node:crypto";
import { join } from "node:path";
import { isJsonObject } from "../../../shared/json.ts";
import type { PopularTaskId } from "../../../shared/runs/popularTasks.ts";
import { chartsTempDir, discardFiles } from "../../base/files/folders.ts";
import { writeForNow } from "../../base/files/wholeFile.ts";
import { chartsJsonlPath } from "../../engine/workflows.ts";
import { type TaskParams, without } from "./commandLine/params.ts";
import { isReadRun } from "./taskKinds.ts";

/** The files through which one run and its engine speak. They name patients, so they are private and don't stay. */
export class SideFiles {
  /** Where the engine writes its rows; null for a run that brings none. */
  readonly rows: string | null;
  readonly answer: string;
  readonly #taskId: PopularTaskId;
  readonly #plan: string;
  readonly #knownLinks: string;

  constructor(pmsId: string, taskId: PopularTaskId, params: TaskParams) {
    const folder = chartsTempDir();
    const stamp = `${process.pid}_${Date.now()}`;
    this.#taskId = taskId;
    this.rows = isReadRun(taskId, params) ? chartsJsonlPath(folder, `corvane_${pmsId}_${taskId}`) : null;
    this.answer = join(folder, `corvane_${pmsId}_${taskId}_${randomBytes(4).toString("hex")}_answer.txt`);
    this.#plan = join(folder, `corvane_${pmsId}_writeplan_${stamp}.json`);
    this.#knownLinks = join(folder, `corvane_${pmsId}_knownlinks_${stamp}.json`);
  }

  /** Writes what doesn't go on a command line, and answers the parameters that name those files. No caller names one. */
  write(params: TaskParams): TaskParams {
    const { plan, knownLinks } = params;
    const hasPlan = this.#taskId === "chart-write" && isJsonObject(plan);
    const hasLinks = this.#taskId === "sync-calendar" && Array.isArray(knownLinks) && knownLinks.length > 0;
    return {
      ...without(params, "planFile", "knownLinksFile"),
      ...(hasPlan && { planFile: writePrivate(this.#plan, plan) }),
      ...(hasLinks && { knownLinksFile: writePrivate(this.#knownLinks, knownLinks) }),
    };
  }

  discard(): void {
    const rows = this.rows ? [this.rows, `${this.rows}.tmp`] : [];
    discardFiles(...rows, this.answer, this.#plan, this.#knownLinks);
  }
}

function writePrivate(path: string, value: unknown): string {
  writeForNow(path, JSON.stringify(value));
  return path;
}

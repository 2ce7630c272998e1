// How the engine names what a demo teaches.
import type { DemoStartRequest } from "../../../../shared/channels/clinic/learning.ts";
import { coreJobDef } from "../../../../shared/runs/coreJobs.ts";
import { toFailureCode } from "../../../../shared/runs/failure.ts";

export type DemoTask = DemoStartRequest["task"];

/** The one step of a skill that is shown anew, and why it failed. */
export interface DemoRepair {
  step: number;
  code?: string;
}

/** Open Dental has one name, also where the page works by its database: what was shown is for the work on screen. */
export function cuaPmsSlug(adapterId: string): string {
  const pms = adapterId.replace(/-cua$/, "");
  return pms === "open-dental" ? "opendental" : pms;
}

export function plannerTaskIdFor(taskId: string): string {
  return coreJobDef(taskId)?.plannerTaskId ?? taskId.replaceAll("-", "_");
}

export function demoTaskArgs(task: DemoTask): string[] {
  return task.kind === "catalog" ? ["--task", plannerTaskIdFor(task.taskId)] : ["--name", task.displayName];
}

export function demoRepairStartArgs(repair: DemoRepair | null): string[] {
  return [...demoRepairCompileArgs(repair), ...(repair?.code ? ["--repair-code", toFailureCode(repair.code)] : [])];
}

export function demoRepairCompileArgs(repair: DemoRepair | null): string[] {
  return repair ? ["--repair-step", String(repair.step)] : [];
}

export function isCountedFromOne(value: unknown): value is number {
  return Number.isInteger(value) && Number(value) >= 1;
}

// A write from afar may touch one patient only: the one whom the operator names as the clinic's test patient.
import type { PopularTaskId } from "../../../shared/runs/popularTasks.ts";
import { goalForEngine, paramStr, type TaskParams } from "../../tasks/popular/commandLine/params.ts";

type FenceError = "write_without_test_patient" | "write_patient_mismatch";

export function patientFenceError(
  taskId: PopularTaskId,
  params: TaskParams,
  testPatient: string | null,
): FenceError | null {
  if (!testPatient) return isWrite(params) ? "write_without_test_patient" : null;
  const passes =
    patientsOf(params).every((patient) => sameName(patient, testPatient)) &&
    (!isWrite(params) || namesPatient(taskId, params, testPatient));
  return passes ? null : "write_patient_mismatch";
}

export function isWrite(params: TaskParams): boolean {
  return params.allowWrite === true;
}

/** A name in a parameter that the engine never sees would leave it to write into whichever chart is open. */
function namesPatient(taskId: PopularTaskId, params: TaskParams, name: string): boolean {
  if (taskId === "write-note" || taskId === "chart-write") return sameName(params.patient, name);
  if (taskId === "do-task") return mentions(goalForEngine(params), name);
  return patientsOf(params).some((patient) => sameName(patient, name)) || mentions(params.goal, name);
}

function patientsOf({ patient, patients }: TaskParams): unknown[] {
  return [...(paramStr(patient) ? [patient] : []), ...(Array.isArray(patients) ? patients : [])];
}

function sameName(one: unknown, other: unknown): boolean {
  return plain(one) !== "" && plain(one) === plain(other);
}

/** "Ann Lee" is in neither "Joann Leeds" nor "Ann Lee-Roy". An accent that is typed apart belongs to its letter. */
function mentions(goal: unknown, name: string): boolean {
  const letter = String.raw`[\p{L}\p{M}\p{N}]`;
  const literal = plain(name).replace(/[\\^$.*+?()[\]{}|]/g, "\\$&");
  return new RegExp(`(?<!${letter}\\p{Pd}?)${literal}(?!\\p{Pd}?${letter})`, "u").test(plain(goal));
}

function plain(value: unknown): string {
  return (paramStr(value) ?? "").replace(/\s+/g, " ").toLowerCase();
}

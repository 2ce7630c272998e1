import type { AdapterDescriptor, ConnectionTestResult, PMSAdapter } from "../../../shared/records/adapter.ts";
import type { Patient, PatientSummary } from "../../../shared/records/patients.ts";
import type { IdentityEnrichResult } from "../../../shared/records/record.ts";
import type { Appointment, ImportAnnouncement } from "../../../shared/records/schedule.ts";
import type { PushNoteResult } from "../../../shared/records/writes.ts";
import type { PopularTaskId, PopularTaskOptions, PopularTaskResult } from "../../../shared/runs/popularTasks.ts";
import { despite } from "../../base/despite.ts";
import { localDay } from "../../base/time/localDay.ts";
import { resolveCUAPython } from "../../engine/process/runtime.ts";
import { buildImportAnnouncement } from "../../engine/rows/importAnnouncement.ts";
import { normalizeCuaIdentityRows } from "../../engine/rows/record/identityRows.ts";
import type { TaskParams } from "../../tasks/popular/commandLine/params.ts";
import type { PopularTaskRunConfig } from "../../tasks/popular/config.ts";
import { runPopularTaskWithOverlay } from "../../tasks/popular/runPopularTask.ts";
import { testEngineConnection } from "../connection/testEngineConnection.ts";
import { NotImplementedError } from "../NotImplementedError.ts";
import { appointmentsAfterSync, targetsToday } from "../screen/scheduleSync.ts";
import { TASK_FACETS, type UniversalPmsDescriptor } from "./descriptors.ts";
import { type AskedPatient, IdentityCache } from "./IdentityCache.ts";
import { locatePms } from "./windows.ts";

export type Task = Pick<PopularTaskRunConfig, "taskId" | "params" | "runId">;

interface Memory {
  identities: IdentityCache;
  synced?: { day: string; appointments: Appointment[] };
}

/** An adapter whose every read is a popular task. It remembers the day's appointments, and whom it has looked up. */
export abstract class TaskAdapter implements PMSAdapter {
  abstract readonly descriptor: AdapterDescriptor;
  readonly patientLookupUnavailable = true;
  protected readonly pms: UniversalPmsDescriptor;
  /** Clearing puts a new one in its place: a run that was under way has only the old one to fill. */
  #memory: Memory = { identities: new IdentityCache() };
  #notifyImported: ((announcement: ImportAnnouncement) => void) | null = null;

  constructor(pms: UniversalPmsDescriptor) {
    this.pms = pms;
  }

  setPatientsImportedNotifier(notify: (announcement: ImportAnnouncement) => void): void {
    this.#notifyImported = notify;
  }

  async detect(): Promise<boolean> {
    return (await locatePms(this.pms)).availability !== "none";
  }

  async connect(): Promise<void> {
    resolveCUAPython();
  }

  async disconnect(): Promise<void> {}

  async testConnection(): Promise<ConnectionTestResult> {
    return testEngineConnection();
  }

  clearCache(): void {
    this.#memory = { identities: new IdentityCache() };
  }

  async getPatient(): Promise<Patient | null> {
    return null;
  }

  async searchPatients(): Promise<PatientSummary[]> {
    return [];
  }

  async pushNote(): Promise<PushNoteResult> {
    throw new NotImplementedError(this.pms.adapterId, "pushNote");
  }

  async listAppointmentsToday(): Promise<Appointment[]> {
    return this.#appointmentsOf(localDay());
  }

  async runCuaPopularTask(
    taskId: PopularTaskId,
    params: TaskParams = {},
    runId?: string,
    options: PopularTaskOptions = {},
  ): Promise<PopularTaskResult> {
    const memory = this.#memory;
    const day = localDay();
    const result = await this.runTask({ taskId, params, runId }, options);
    if (taskId === "sync-calendar" && targetsToday(params) && memory === this.#memory) this.#keepSync(result, day);
    return result;
  }

  async identityEnrich(names: string[]): Promise<IdentityEnrichResult> {
    const nobody = { identities: [], skippedRows: 0 };
    const patients = names.flatMap((name) => String(name ?? "").trim() || []);
    if (patients.length === 0) return { ...nobody, partial: false, detail: "No patient names to identify." };
    const refusal = this.whyNoLookUp();
    if (refusal) return { ...nobody, partial: true, detail: refusal };

    const cache = this.#memory.identities;
    const { success, partial, detail, rows = [] } = await this.runCuaPopularTask("identity-enrich", { patients });
    const { identities, skippedRows, found, misses } = normalizeCuaIdentityRows(rows, this.pms);
    for (const identity of identities) cache.add(identity);
    return {
      identities,
      skippedRows,
      partial: partial || skippedRows > 0 || !success,
      detail: detail || `${found} identified, ${misses} without an id, ${skippedRows} unreadable.`,
    };
  }

  /** Puts the task through this adapter's own gates, and then to `runOnScreen`. */
  protected abstract runTask(task: Task, options: PopularTaskOptions): Promise<PopularTaskResult>;

  protected whyNoLookUp(): string | null {
    return null;
  }

  protected askedPatient(idOrName: string): AskedPatient {
    return this.#memory.identities.ask(idOrName);
  }

  protected async runOnScreen(run: Task & PopularTaskOptions, unverifiedDayDetail: string): Promise<PopularTaskResult> {
    const { pmsId, displayName, exeNameWithoutExt, windowTitlePattern } = this.pms;
    const whereabouts = await locatePms(this.pms, TASK_FACETS[run.taskId]);
    return runPopularTaskWithOverlay({
      ...run,
      ...whereabouts,
      pmsId,
      pmsVersion: whereabouts.availability === "mock" ? "0-mock" : "live",
      displayName,
      exeNameWithoutExt,
      mockTitlePattern: windowTitlePattern,
      focusTitlePattern: windowTitlePattern,
      unverifiedDayDetail,
    });
  }

  #appointmentsOf(day: string): Appointment[] {
    const { synced } = this.#memory;
    return synced?.day === day ? synced.appointments : [];
  }

  #keepSync(result: PopularTaskResult, day: string): void {
    const appointments = appointmentsAfterSync(this.#appointmentsOf(day), result, day);
    if (!appointments) return;
    this.#memory.synced = { day, appointments };
    if (result.cancelled) return;
    const sync = { ...result, cancelled: false, cachedCount: appointments.length, runDate: day };
    despite(this.pms.adapterId, "patients-imported listener threw", () =>
      this.#notifyImported?.(buildImportAnnouncement(sync)),
    );
  }
}

/** For a practice software that is read through tasks alone. */
export function readOnlyCapabilities(canReadAppointments: boolean): AdapterDescriptor["capabilities"] {
  return {
    canDetect: true,
    canReadPatients: false,
    canReadAppointments,
    canWriteNote: false,
    canWriteOdontogram: false,
    canSmartPaste: false,
    needsCredentials: false,
  };
}

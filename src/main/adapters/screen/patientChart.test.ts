import { describe, expect, it, vi } from "vitest";
import type { PMSAdapter } from "../../../shared/records/adapter.ts";
import type { Patient } from "../../../shared/records/patients.ts";
import type { PopularTaskResult } from "../../../shared/runs/popularTasks.ts";
import { Routine, type RoutineBrief } from "../../tasks/routines/Routine.ts";
import { readCharts } from "../../tasks/routines/readCharts.ts";
import { readChartOnScreen, readRecordOnScreen } from "./patientChart.ts";

const amelie = { externalId: "101", firstName: "Amélie", lastName: "Tremblay", sex: "female" } as Patient;
const owen = { tbl: "patient", PatNum: 102, FName: "Owen", LName: "Whitford", Gender: 0, Email: "owen@example.com" };
const crown = { tbl: "procedurelog", Descript: "Crown" };

const sourceOf = (result: Partial<PopularTaskResult>) => ({
  runReadChart: vi.fn(
    async (): Promise<PopularTaskResult> => ({
      taskId: "read-chart",
      success: true,
      partial: false,
      detail: "",
      ...result,
    }),
  ),
  knownPatient: (patNum: string) => (patNum === "101" ? amelie : null),
});

describe("a record read from the screen", () => {
  const brief: RoutineBrief = {
    ...{ kind: "read-charts", brief: "Read.", dayISO: "2026-01-05", pull: [], runId: "brief" },
    ...{ stepCap: 20, timeoutMs: 60_000, readOnly: true },
    scope: [{ patientId: "new", patientName: "Owen Whitford", pmsExternalId: "102", appointmentAt: "9:00" }],
  };
  const page = { isDestroyed: () => true, send: vi.fn() };

  it("is of the patient with that number, whom today's list names when the chart doesn't", async () => {
    const source = sourceOf({ rows: [crown] });
    const { identity, sections } = await readRecordOnScreen(source, "101");
    expect(source.runReadChart).toHaveBeenCalledWith({ patNum: "101", patientLabel: "Tremblay, Amélie" });
    expect(identity).toEqual({
      tier: "pms-id",
      keys: [{ kind: "pms-id", adapterFamily: "od", value: "101" }],
      displayName: "Amélie Tremblay",
      demographics: { firstName: "Amélie", lastName: "Tremblay", sex: "female" },
    });
    expect(sections.dental?.procedures).toHaveLength(1);
  });

  it.each([
    [owen, "102"],
    [{ ...owen, PatNum: "" }, ""],
  ])("that was looked for by name has no key, whatever number its chart has", async (patient, id) => {
    const source = sourceOf({ rows: [patient, crown] });
    const { identity, sections } = await readRecordOnScreen(source, "Owen Whitford 2");
    expect(source.runReadChart).toHaveBeenCalledWith({ patient: "Owen Whitford 2" });
    const demographics = { firstName: "Owen", lastName: "Whitford", sex: "M" };
    expect(identity).toEqual({ tier: "name-only", keys: [], displayName: "Owen Whitford", demographics });
    expect(sections.dental).toMatchObject({ patientExternalId: id, procedures: { length: 1 } });
  });

  it("is not looked for when nobody is named", async () => {
    const source = sourceOf({ rows: [owen] });
    expect(await readRecordOnScreen(source, " ")).toMatchObject({ partial: true, identity: { displayName: "" } });
    expect(source.runReadChart).not.toHaveBeenCalled();
  });

  it.each<[Partial<PopularTaskResult>, string]>([
    [{ success: false, detail: "No such patient." }, "No such patient."],
    [{ detail: "The chart was read.", rows: [] }, "The on-screen chart read did not complete."],
    [{ success: false, rows: [crown] }, "The on-screen chart read was partial."],
    [{ partial: true, rows: [crown] }, "The on-screen chart read was partial."],
  ])("says that it is not whole: %j", async (result, partialNote) => {
    expect(await readChartOnScreen(sourceOf(result), "101")).toMatchObject({ partial: true, partialNote });
  });

  it.each<[Partial<PopularTaskResult>, string]>([
    [{ rows: [owen] }, "read"],
    [{ rows: [owen], partial: true }, "failed"],
    [{ rows: [owen], perhapsAnothers: true }, "failed"],
    [{ rows: [] }, "failed"],
  ])("of a patient in whose chart nothing stands yet, in a routine: %j", async (result, status) => {
    const adapter = { getPatientRecord: (who: string) => readRecordOnScreen(sourceOf(result), who) } as PMSAdapter;
    using routine = new Routine(brief, vi.fn(), page);
    expect((await readCharts(routine, adapter)).charts).toMatchObject([{ status }]);
  });

  it.each<[Partial<PopularTaskResult>, string]>([
    [{ rows: [owen], partial: true }, "read"],
    [{ rows: [], partial: true }, "failed"],
  ])("as bare rows, of which some or all were lost, in a routine: %j", async (result, status) => {
    using routine = new Routine(brief, sourceOf(result).runReadChart, page);
    expect((await readCharts(routine, {} as PMSAdapter)).charts).toMatchObject([{ status }]);
  });

  it.each([
    ["user", "Chart sync was cancelled by user."],
    ["teach", "Chart sync was cancelled by user — the screen was handed to teaching."],
  ] as const)("that was stopped (%s) gives nothing", async (cancelReason, message) => {
    const source = sourceOf({ success: false, cancelled: true, cancelReason, rows: [crown] });
    await expect(readRecordOnScreen(source, "101")).rejects.toMatchObject({ name: "CUACancelledError", message });
  });
});

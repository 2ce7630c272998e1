import { expect, it, vi } from "vitest";
import { PracticeDesktop } from "../../../../dev/practice/desktop/PracticeDesktop.ts";
import { freshHome } from "../../../../test/support/freshHome.ts";
import { UNIVERSAL_PMS_DESCRIPTORS, type UniversalPmsDescriptor } from "../../adapters/catalogue/descriptors.ts";
import { facetVerdict } from "../../adapters/catalogue/facets.ts";
import { notLearned, refusalOf } from "../../adapters/catalogue/gates.ts";
import { locatePms } from "../../adapters/catalogue/windows.ts";
import { adapterRegistry } from "../../adapters/registry.ts";
import { messageOf } from "../../base/log.ts";
import { CUACancelledError, CUATimeoutError } from "../../engine/errors.ts";
import { RAN_TOO_LONG, withDoubt } from "../../engine/output/sentences.ts";
import { useDesktop } from "../../platform/desktop.ts";
import { BUSY } from "../../tasks/popular/admission.ts";
import { windowClosedDetail } from "../../tasks/popular/watchdog.ts";
import { UNFINISHED } from "../../tasks/screen/stoppedRun.ts";
import { detailCode, runTaskOutcome } from "./outcome.ts";

vi.mock("../../adapters/catalogue/facets.ts", { spy: true });
vi.mock("../../watchtower/notices/reportRunFailure.ts");
freshHome();

const tracker = UNIVERSAL_PMS_DESCRIPTORS.tracker as UniversalPmsDescriptor;
const run = (adapterId: string, taskId: "open-patient" | "run-skill" = "open-patient") =>
  adapterRegistry
    .get(adapterId)
    .runCuaPopularTask?.(taskId, { skillTaskId: "confirm_visit" })
    .then(({ detail }) => detail, messageOf);

async function whileUnproven(options: object) {
  vi.mocked(facetVerdict).mockReturnValueOnce({ attendedKnowledge: true } as never);
  return (await refusalOf(tracker, "sync-calendar", options))?.detail;
}

async function whileHung() {
  const desktop = new PracticeDesktop();
  useDesktop(desktop);
  desktop.openSoftware("Tracker");
  for (const { hwnd } of desktop.enumVisibleTitledWindows()) desktop.changeWindow(hwnd, { responding: false });
  return (await locatePms(tracker, "agenda")).anchor?.().then(String, messageOf);
}

it.each<[string, () => string | undefined | Promise<string | undefined>]>([
  ["none", () => undefined],
  ["busy", () => BUSY.detail],
  ["skill_absent", () => notLearned(tracker, "a task")],
  ["skill_absent", () => run("open-dental-cua", "run-skill")],
  ["pms_not_running", () => run("open-dental-cua")],
  ["pms_not_running", () => run("cleardent")],
  ["pms_window_absent", async () => (await locatePms(tracker, "agenda")).availabilityNoneMessage],
  ["pms_hung", whileHung],
  ["pms_window_closed", () => withDoubt(windowClosedDetail("Tracker"), "the patient's chart")],
  ["needs_attended", () => whileUnproven({})],
  ["unattended_refused", () => whileUnproven({ unattended: true })],
  ["timeout", () => withDoubt(RAN_TOO_LONG, "Tracker")],
  ["timeout", () => new CUATimeoutError(["cancel"], 5).message],
  ["cancelled", () => new CUACancelledError("do-task", "SIGTERM").message],
  ["other", () => UNFINISHED],
])("knows the program's own sentence for %s", async (code, sentence) => {
  expect(detailCode(await sentence())).toBe(code);
});

it("counts the rows, or else believes their count", () => {
  const end = { label: "task", runId: null, startedAtMs: 5, endedAtMs: 3 };
  const outcomes = [{ rows: [{}, {}], rowCount: 9 }, { rowCount: 3 }, {}].map((result) =>
    runTaskOutcome({ ...end, result }),
  );
  expect(outcomes).toMatchObject([{ rows: 2 }, { rows: 3 }, { rows: 0, success: false, duration_ms: 0 }]);
});

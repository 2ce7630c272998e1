import { expect, it } from "vitest";
import { parseRunTaskArgs } from "./request.ts";

const ASKED = { target_machine: " desk-1 ", adapter_id: "cleardent", task_id: "read-record" };
const verdictOn = (args: object) => {
  const parsed = parseRunTaskArgs({ ...ASKED, ...args });
  return parsed.ok ? "runs" : parsed.error;
};

it("reads the arguments, and has a default for those that may be missing", () => {
  const req = { targetMachine: "desk-1", adapterId: "cleardent", taskId: "read-record", params: {}, testPatient: null };
  expect(parseRunTaskArgs(ASKED)).toEqual({ ok: true, req: { ...req, attended: true, minIdleS: 0, label: "task" } });
  expect(parseRunTaskArgs({ ...ASKED, attended: " OFF", min_idle_s: "86400", label: " fix.2 " })).toMatchObject({
    req: { attended: false, minIdleS: 86_400, label: "fix.2" },
  });
  expect(parseRunTaskArgs({ ...ASKED, attended: "0" })).toMatchObject({ req: { attended: false } });
  expect(verdictOn({ target_machine: 7, task_id: "none" })).toBe("target_required");
});

it.each([
  ...["ClearDent", "-a", 5].map((adapter_id) => ({ adapter_id })),
  ...["import-todays-charts", ["do-task"]].map((task_id) => ({ task_id })),
  ...[[], "{}", 0].map((params) => ({ params })),
  ...["two words", "a\nb", 5].map((label) => ({ label })),
  ...["yes", 1].map((attended) => ({ attended })),
  ...[86_401, -1, "soon", true, []].map((min_idle_s) => ({ min_idle_s })),
])("refuses %j", (args) => expect(verdictOn(args)).toBe("bad_args"));

const ANN = "Ann Lee";
const MISMATCH = "write_patient_mismatch";

it.each<[string, object, string]>([
  ["write-note", { patient: "  ann   LEE " }, "runs"],
  ["write-note", { patient: "Bob Roy", goal: ANN }, MISMATCH],
  ["write-note", { goal: ANN, patients: [ANN] }, MISMATCH],
  ["write-note", { patient: [ANN], goal: ANN }, MISMATCH],
  ["chart-write", { patient: ANN }, "runs"],
  ["chart-write", { patients: [ANN] }, MISMATCH],
  ["chart-write", { patient: ANN, patients: [ANN, "Bob Roy"] }, MISMATCH],
  ["do-task", { goal: "Recall ann\n lee's visit" }, "runs"],
  ["do-task", { goal: "Recall Bob Roy", patient: ANN }, MISMATCH],
  ["do-task", { goal: ANN, patient: 17 }, MISMATCH],
  ["do-task", { goal: `${"x".repeat(592)} ${ANN}` }, "runs"],
  ["do-task", { goal: `${"x".repeat(593)} ${ANN}` }, MISMATCH],
  ["do-task", { goal: "Joann Lee, Ann Leeds, Ann Lee2, Ann Leeé and Ann Lee\u0301" }, MISMATCH],
  ["do-task", { goal: "Not Joann Lee but Ann Lee" }, "runs"],
  ["do-task", { goal: "Recall Ann Lee-Roy, Ann Lee‑Roy and Marie-Ann Lee" }, MISMATCH],
  ["do-task", { goal: "Ann Lee - recall" }, "runs"],
  ["run-skill", { patients: [ANN] }, "runs"],
  ["run-skill", { goal: `For ${ANN}.` }, "runs"],
  ["run-skill", { patients: [] }, MISMATCH],
])("a write by %s with %j: %s", (task_id, params, verdict) => {
  expect(verdictOn({ task_id, params: { ...params, allowWrite: true }, test_patient: ANN })).toBe(verdict);
});

it("wants a test patient for a write, holds a read to one that is given, and takes a name letter by letter", () => {
  const write = { task_id: "do-task", params: { goal: "Recall Bob Roy (test)", allowWrite: true } };
  expect(verdictOn({ ...write, test_patient: " " })).toBe("write_without_test_patient");
  expect(verdictOn({ ...write, test_patient: ".*" })).toBe(MISMATCH);
  expect(verdictOn({ ...write, test_patient: "Roy (test)" })).toBe("runs");
  expect(verdictOn({ params: { patient: "Bob Roy" } })).toBe("runs");
  expect(verdictOn({ params: { patient: "Bob Roy" }, test_patient: ANN })).toBe(MISMATCH);
  expect(verdictOn({ params: { patient: " " }, test_patient: ANN })).toBe("runs");
});

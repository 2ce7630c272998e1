import { describe, expect, it } from "vitest";
import { settleCardMandatory, settleHeadline, settlePlannerTaskFor, shouldSettle } from "./gate.ts";

describe("the card after a run", () => {
  const run = {
    taskId: "write-note",
    success: true,
    partial: false,
    supportsSettle: true,
    humanInitiated: true,
    sawHumanActivity: false,
  };

  it.each<[string, boolean, Partial<Parameters<typeof shouldSettle>[0]>]>([
    ["that a person started", true, {}],
    ["that a person only watched", true, { humanInitiated: false, sawHumanActivity: true }],
    ["that nobody saw", false, { humanInitiated: false }],
    ["of a taught workflow", true, { taskId: "run-skill" }],
    ["of the schedule", false, { taskId: "sync-calendar" }],
    ["of a task without a card", false, { taskId: "read-chart" }],
    ["of any task that checked a correction", true, { taskId: "read-chart", checking: true, humanInitiated: false }],
    ["that failed its check", false, { checking: true, success: false }],
    ["that checked only a part", false, { checking: true, partial: true }],
    ["that checked unattended", false, { checking: true, unattended: true }],
    ["during a call", false, { checking: true, supportsSettle: false }],
  ])("%s: %s", (_, shown, differs) => {
    expect(shouldSettle({ ...run, ...differs })).toBe(shown);
  });

  it("waits for its answer only where a person sits, and never for a remote run", () => {
    const runs = [{ humanAtInvoke: true }, { sawHumanActivity: true }, {}, { humanAtInvoke: true, remote: true }];
    expect(runs.map(settleCardMandatory)).toEqual([true, true, false, false]);
  });

  it("files its verdict under the planner's task, or the taught skill", () => {
    expect(settlePlannerTaskFor("sync-calendar")).toBe("calendar_sync");
    expect(settlePlannerTaskFor("do-task", { skillTaskId: "custom_recall" })).toBe("custom_recall");
    expect(settlePlannerTaskFor("run-skill", { skillTaskId: "Custom-recall" })).toBeNull();
    expect(settlePlannerTaskFor("read-chart")).toBeNull();
  });

  it("is headed by the task's label where the task has no words of its own", () => {
    expect(settleHeadline("import-todays-charts", " Chart sync ")).toBe("Chart sync finished");
    expect(settleHeadline("constructor", " ")).toBe("The task finished");
  });
});

// Runs on screen as the web app asks for them, at the engine's full speed.
import { type EngineWishes, wish } from "../../dev/practice/engine/wishes.ts";
import type { PageTaskId } from "../../dev/practice/webApp/page/areas/tasks/taskList.ts";
import type { Program } from "../program.ts";

export const ON_SCREEN = "open-dental-cua" as const;
export const ESC = { kind: "key", keycode: 1 } as const;

/** Most of a run's time goes into the stand-in's painting of the screen. */
export async function onSmallScreen(program: Program): Promise<Program> {
  await program.order({ displays: [{ bounds: { x: 0, y: 0, width: 800, height: 600 } }] });
  return program;
}

export function engineIs(program: Program, wishes: EngineWishes = {}): void {
  program.output = "";
  wish(program.webApp.engineHome, { paceMs: 1, ...wishes });
}

/** The page follows the run, and shows each thought that it is told. */
export async function runTask(program: Program, taskId: PageTaskId, params: Record<string, unknown> = {}) {
  const page = await program.page("main");
  return page.evaluate(
    ([adapterId, taskId, params]) => {
      const stopHearing = window.corvaneTarnel.onPopularTaskDelta((delta) => {
        if (delta.kind === "thought") document.querySelector("#status")?.replaceChildren(delta.text);
      });
      return window.corvaneTarnel
        .runCuaPopularTask(adapterId, taskId, params, crypto.randomUUID())
        .finally(stopHearing);
    },
    [ON_SCREEN, taskId, params] as const,
  );
}

/** Begins a sync of the schedule that holds still before its first step, until somebody stops it. */
export function heldSync(program: Program, wishes: EngineWishes = {}) {
  engineIs(program, { holdsAt: "Open the schedule", ...wishes });
  return runTask(program, "sync-calendar");
}

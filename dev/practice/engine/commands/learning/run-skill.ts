import type { CommandResult, Engine } from "../../Engine.ts";
import { keepChange } from "../../pms/changes.ts";
import { runTask, taskCall } from "../../popularTask.ts";

export const call = taskCall({ takes: ["skill"], switches: ["allow-write"] });

/** Goes through a taught workflow again. */
export default function runSkill(engine: Engine): Promise<CommandResult> {
  const { skill = "", "allow-write": allowed } = engine.flags;
  return runTask(engine, {
    job: skill,
    steps: [
      { title: "Find where it begins", thought: "I've seen this screen before." },
      {
        title: "Follow the taught steps",
        thought: "I'm doing as I was shown.",
        rows: [{ skill, followed: true }],
        act: () => allowed && keepChange({ kind: "workflow", skill }),
      },
    ],
    detail: "The workflow is done.",
  });
}

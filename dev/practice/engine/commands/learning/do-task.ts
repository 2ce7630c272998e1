import type { CommandResult, Engine } from "../../Engine.ts";
import { keepChange } from "../../pms/changes.ts";
import { runTask, taskCall } from "../../popularTask.ts";

export const call = taskCall({ takes: ["goal", "name"], switches: ["allow-write"] });

/** Works out what was asked in free words, and files it under a job named after it. */
export default function doTask(engine: Engine): Promise<CommandResult> {
  const { goal = "", name = "task", "allow-write": allowed } = engine.flags;
  return runTask(engine, {
    job: `custom_${name.toLowerCase().replace(/[^a-z0-9]+/g, "_")}`.slice(0, 64),
    steps: [
      { title: "Look around", thought: `I'm working out how to do this: ${goal}` },
      { title: "Do it", thought: "I've found the way.", act: () => allowed && keepChange({ kind: "task", goal }) },
    ],
    detail: "It is done.",
  });
}

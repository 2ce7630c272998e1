import { readFileSync } from "node:fs";
import type { CommandResult, Engine } from "../../Engine.ts";
import { keepChange } from "../../pms/changes.ts";
import { runPatientTask, taskCall } from "../../popularTask.ts";

export const call = taskCall({ takes: ["patient", "plan-file"], switches: ["allow-write"] });

/** Enters a plan's findings, and reports each as a row. Without "--allow-write" it only rehearses. */
export default function chartWrite(engine: Engine): Promise<CommandResult> {
  const { "plan-file": planFile, "allow-write": allowed } = engine.flags;
  const plan: { items?: { id?: string; sourceLabel?: string }[] } = planFile
    ? JSON.parse(readFileSync(planFile, "utf8"))
    : {};
  const { items = [] } = plan;
  return runPatientTask(engine, "chart_write", (patient) => ({
    steps: items.map(({ id, sourceLabel = "a finding" }) => ({
      title: `Chart ${sourceLabel}`,
      thought: "I'm choosing the tooth and the code.",
      rows: [{ id, ok: true }],
      act: () => allowed && keepChange({ kind: "finding", patientId: String(patient.id), id }),
    })),
    detail: allowed ? `${items.length} findings charted.` : "Dry run: nothing was charted.",
    ...(items.length === 0 && { fails: "There was nothing to chart." }),
  }));
}

import { readFileSync } from "node:fs";
import type { Call } from "../../call.ts";
import type { CommandResult, Engine } from "../../Engine.ts";
import { keepChange } from "../../pms/changes.ts";

interface PlanItem {
  id?: string;
  sourceLabel?: string;
}

export const call: Call = {
  needs: ["pms", "pms-version", "plan-file"],
  takes: ["focus-hwnd"],
  switches: ["allow-write"],
  onScreen: true,
};

/** Enters the findings of a write plan, one after the other. */
export default async function chartOdontogram(engine: Engine): Promise<CommandResult> {
  const plan = JSON.parse(readFileSync(engine.flags["plan-file"] ?? "", "utf8")) as { items?: PlanItem[] };
  const planned = plan.items ?? [];
  if (engine.flags["allow-write"] !== "true") {
    return { success: false, attempted: 0, completed: 0, items: [], error: "writing was not allowed" };
  }
  const items = [];
  for (const item of planned) {
    await engine.think(`Charting ${item.sourceLabel ?? item.id ?? "a finding"}.`);
    await engine.click();
    if (!engine.wishes.fails) keepChange({ kind: "finding", ...item });
    items.push({ id: item.id, ok: !engine.wishes.fails });
  }
  const completed = items.filter(({ ok }) => ok).length;
  return {
    success: completed === planned.length,
    attempted: planned.length,
    completed,
    items,
    ...(engine.wishes.fails && { error: engine.wishes.fails.reason }),
  };
}

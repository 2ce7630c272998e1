import { readFileSync } from "node:fs";
import { join } from "node:path";
import type { AgentPreference } from "../../../../src/shared/channels/clinic/preferences.ts";
import type { Engine } from "../Engine.ts";

/** Takes up the clinic's rules for this job and this practice software, and says what it makes of them. */
export async function followRules(engine: Engine, job: string): Promise<void> {
  const rules = rulesInEffect(engine, job);
  if (rules.length === 0) return;
  const ids = rules.map(({ pref_id }) => pref_id).join(",");
  const followed = rulesFollowed(engine, job);
  engine.say(`[prefs] in-effect: ${ids}`);
  for (const { text } of followed) await engine.think(`I'm following your rule: ${text}`);
  engine.say(`[prefs] applied: ${followed.length > 0 ? ids : "none"}`);
}

export function rulesFollowed(engine: Engine, job: string): AgentPreference[] {
  return engine.wishes.ignoresRules ? [] : rulesInEffect(engine, job);
}

function rulesInEffect(engine: Engine, job: string): AgentPreference[] {
  const onTrial = process.env.CORVANE_AGENT_PREFS_TRIAL;
  return readRules().filter(
    ({ pref_id, scope, status }) =>
      scope.pms_id === engine.flags.pms &&
      scope.task_id === job &&
      (status === "active" || (status === "trial" && pref_id === onTrial)),
  );
}

function readRules(): AgentPreference[] {
  try {
    const file = join(process.env.CORVANE_CUA_HOME ?? "", "agent-preferences.json");
    return JSON.parse(readFileSync(file, "utf8")).preferences.filter((rule?: AgentPreference) => rule?.scope);
  } catch {
    return [];
  }
}

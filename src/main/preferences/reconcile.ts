/** Brings this workstation's rules and the web app's together: the last writer wins. */

import type { AgentPreference } from "../../shared/channels/clinic/preferences.ts";
import { compareTexts } from "../base/texts/compareTexts.ts";

/** Dirty are the local rules that the web app lacks, or has in an older version. */
export function mergePrefs(
  local: AgentPreference[],
  remote: AgentPreference[],
): { merged: AgentPreference[]; dirtyIds: string[] } {
  const byId = new Map(remote.map((rule) => [rule.pref_id, rule]));
  const dirty = new Set<string>();
  for (const rule of local) {
    const twin = byId.get(rule.pref_id);
    if (!twin || beats(rule, twin)) dirty.add(rule.pref_id);
    byId.set(rule.pref_id, twin ? winner(rule, twin) : rule);
  }
  return { merged: sortedById([...byId.values()]), dirtyIds: [...dirty].sort() };
}

/** The first on a tie. */
export function winner(a: AgentPreference, b: AgentPreference): AgentPreference {
  return beats(b, a) ? b : a;
}

export function sortedById(rules: AgentPreference[]): AgentPreference[] {
  return rules.toSorted((a, b) => compareTexts(a.pref_id, b.pref_id));
}

function beats(a: AgentPreference, b: AgentPreference): boolean {
  if (changedAt(a) !== changedAt(b)) return changedAt(a) > changedAt(b);
  return a.rev === b.rev ? a.pref_id < b.pref_id : a.rev > b.rev;
}

function changedAt(rule: AgentPreference): number {
  const time = Date.parse(rule.updated_at);
  return Number.isNaN(time) ? Number.NEGATIVE_INFINITY : time;
}

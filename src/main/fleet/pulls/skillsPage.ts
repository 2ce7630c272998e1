/** Installs the skills of one page of the feed, and says how far the cursor may move for it. */

import { isJsonObject, textOr } from "../../../shared/json.ts";
import { installSkill, isTransientInstallDetail } from "../skills/install.ts";

export interface SkillsFeedPage {
  /** In the order in which they were promoted. */
  skills: unknown[];
  recalled: unknown[];
  feedCursor: string | null;
  /** Null from a server that doesn't say. */
  hasMore: boolean | null;
}

interface Promoted {
  promotedAt: string;
  skillJson: string;
}

/**
 * The cursor passes a skill that was installed or refused, and stops before one that the engine has not judged. It
 * can't stand between two that were promoted at the same instant, so neither the cap nor a stop parts those.
 */
export async function installPage(
  { skills, feedCursor }: SkillsFeedPage,
  cap: number,
): Promise<{ cursor: string | null; drained: boolean }> {
  const passed: string[] = [];
  let installs = 0;
  for (const { promotedAt, skillJson } of skills.flatMap((item) => readPromoted(item) ?? [])) {
    const stop = { cursor: passed.findLast((earlier) => earlier !== promotedAt) ?? null, drained: false };
    if (installs >= cap && promotedAt !== passed.at(-1)) return stop;
    if (skillJson) {
      installs += 1;
      const { installed, detail } = await installSkill(skillJson);
      if (!installed && isTransientInstallDetail(detail)) return stop;
    }
    passed.push(promotedAt);
  }
  const itemCursor = passed.at(-1) ?? null;
  return { cursor: feedCursor && feedCursor > (itemCursor ?? "") ? feedCursor : itemCursor, drained: true };
}

function readPromoted(item: unknown): Promoted | null {
  if (!isJsonObject(item) || typeof item.promoted_at !== "string") return null;
  return { promotedAt: item.promoted_at, skillJson: textOr(item.skill_json, "") };
}

/** Brings the skills that were promoted for the fleet, and takes away those that it has recalled. */

import { textOr } from "../../../shared/json.ts";
import { messageOf } from "../../base/log.ts";
import { EPOCH_ISO, syncFleetState } from "../syncState.ts";
import { Feed } from "./Feed.ts";
import { processRecalls } from "./recalls.ts";
import { installPage, type SkillsFeedPage } from "./skillsPage.ts";

const NO_JWT_RETRY_MS = 3 * 60_000;
const MAX_SKILLS_PER_CYCLE = 5;
const MAX_COLD_START_ROUNDS = 50;
/** A cursor or a heartbeat that is younger says that the web app's page is pulling. */
const RENDERER_DRAIN_FRESH_MS = 10 * 60_000;

const feed = new Feed({ tag: "skillsPuller", name: "skills" });
let running = false;
let retryArmed = false;
let warnedOfNoFamilies = false;

export function armFleetSkillsPuller(): void {
  feed.arm(runCycle);
}

export async function runCycle(): Promise<void> {
  if (running) return;
  running = true;
  try {
    const last = await runRounds();
    if (last) await processRecalls(last.recalled);
  } catch (error) {
    feed.say(`cycle threw: ${messageOf(error)}`);
  } finally {
    running = false;
  }
}

/**
 * A few skills of one page; but a new workstation takes all there are for its own practice softwares. Answers the last
 * page, or null when one could not be had.
 */
async function runRounds(): Promise<SkillsFeedPage | null> {
  const { pmsFamilies, lastSkillPullAt, lastSkillPullWriteAt, catalogDrainedAt } = syncFleetState();
  const pageIsPulling = Date.now() - Date.parse(lastSkillPullWriteAt ?? "") < RENDERER_DRAIN_FRESH_MS;
  const drainsAll = !catalogDrainedAt && !pageIsPulling && pmsFamilies.length > 0;
  if (!catalogDrainedAt && pmsFamilies.length === 0) warnOfNoFamilies();

  let since = lastSkillPullAt ?? EPOCH_ISO;
  for (let round = 1; ; round += 1) {
    const page = await fetchFeedPage(since, pmsFamilies);
    if (!page) return null;
    if (!canNotePlace()) return page;
    const { cursor, drained } = await installPage(page, drainsAll ? Number.POSITIVE_INFINITY : MAX_SKILLS_PER_CYCLE);
    if (cursor) syncFleetState({ lastSkillPullAt: cursor });
    if (!drained) return page;

    if (page.hasMore === false && !catalogDrainedAt) syncFleetState({ catalogDrainedAt: new Date().toISOString() });
    const moreLeft = page.hasMore ?? page.skills.length > 0;
    if (!moreLeft || !cursor || cursor === since || !drainsAll) return page;
    if (round === MAX_COLD_START_ROUNDS) {
      feed.say(
        `cold-start drain hit the ${round}-round backstop with feed remaining — the rest arrives on later cycles`,
      );
      return page;
    }
    since = cursor;
  }
}

/** Without its place every cycle would install the same skills, and try them on screen, anew. */
function canNotePlace(): boolean {
  try {
    syncFleetState({});
    return true;
  } catch (error) {
    feed.say(`nothing is installed while the settings can't be saved: ${messageOf(error)}`);
    return false;
  }
}

async function fetchFeedPage(since: string, families: string[]): Promise<SkillsFeedPage | null> {
  const filter = families.length > 0 ? `&pms=${encodeURIComponent(families.join(","))}` : "";
  const body = await feed.fetchPage(`/api/fleet/skills?status=promoted&since=${encodeURIComponent(since)}${filter}`);
  if (body === "no-jwt") retrySoon();
  if (typeof body === "string") return null;
  return {
    skills: Array.isArray(body.skills) ? body.skills : [],
    recalled: Array.isArray(body.recalled) ? body.recalled : [],
    feedCursor: textOr(body.feedCursor, null),
    hasMore: typeof body.hasMore === "boolean" ? body.hasMore : null,
  };
}

function retrySoon(): void {
  if (retryArmed) return;
  retryArmed = true;
  setTimeout(() => {
    retryArmed = false;
    void runCycle();
  }, NO_JWT_RETRY_MS).unref();
}

function warnOfNoFamilies(): void {
  if (warnedOfNoFamilies) return;
  warnedOfNoFamilies = true;
  feed.say(
    "no detected PMS families persisted yet — pulling capped (no uncapped unfiltered drain); a dashboard detection round unlocks the full day-one drain",
  );
}

/** Brings the rules that the clinic's other workstations have made, one page at a time. */

import { messageOf } from "../../base/log.ts";
import { readEnvelope } from "../../preferences/envelope.ts";
import { mergeRemote } from "../../preferences/sync.ts";
import { EPOCH_ISO, syncFleetState } from "../syncState.ts";
import { Feed, type FeedFailure } from "./Feed.ts";

type PrefsCycleOutcome =
  | FeedFailure
  | "in-flight"
  | "lane-disabled"
  | "no-clinic"
  | "superseded"
  | "merge-failed"
  | "empty"
  | "merged"
  | "threw";

const feed = new Feed({ tag: "prefsPuller", name: "preferences", mayBeMissing: true });
let running = false;
/** Holds until the program starts again. */
let collectionMissing = false;

export function armFleetPrefsPuller(): void {
  feed.arm(runPrefsCycle);
}

export async function runPrefsCycle(): Promise<PrefsCycleOutcome> {
  if (running) return "in-flight";
  if (collectionMissing) return "lane-disabled";
  running = true;
  try {
    return await pullPage();
  } catch (error) {
    feed.say(`cycle threw: ${messageOf(error)}`);
    return "threw";
  } finally {
    running = false;
  }
}

export function prefsFeedPath(cursor: string): string {
  return `/api/agent/preferences?since=${encodeURIComponent(cursor)}`;
}

async function pullPage(): Promise<PrefsCycleOutcome> {
  const asked = position();
  if (!asked.clinicId) return "no-clinic";
  const page = await feed.fetchPage(prefsFeedPath(asked.cursor));
  if (page === "collection-missing") {
    collectionMissing = true;
    feed.say(
      "agent-preferences collection is not provisioned — the layer is inert until scripts/provision-agent-preferences runs",
    );
  }
  if (typeof page === "string") return page;
  // Merging for the clinic that has left meanwhile would bring its rules back.
  const now = position();
  if (now.clinicId !== asked.clinicId || now.cursor !== asked.cursor) return "superseded";

  const rows = Array.isArray(page.preferences) ? page.preferences : [];
  if (rows.length > 0 && !merge(rows, asked.clinicId)) return "merge-failed";
  if (typeof page.cursor === "string") syncFleetState({ lastPrefPullAt: page.cursor });
  if (page.hasMore === true) feed.say("page reported hasMore — cap drift?");
  return rows.length > 0 ? "merged" : "empty";
}

function position(): { clinicId: string | null; cursor: string } {
  return { clinicId: readEnvelope().clinic_id, cursor: syncFleetState().lastPrefPullAt ?? EPOCH_ISO };
}

function merge(rows: unknown[], clinicId: string): boolean {
  const { ok, count, dirty, rejected } = mergeRemote(rows, clinicId);
  const dropped = rejected > 0 ? `, ${rejected} rejected` : "";
  if (ok) feed.say(`merged ${rows.length} row(s); ${count} held, ${dirty.length} still owed${dropped}`);
  return ok;
}

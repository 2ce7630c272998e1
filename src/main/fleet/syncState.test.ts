import { expect, it } from "vitest";
import { freshHome } from "../../../test/support/freshHome.ts";
import { saveSettings } from "../base/settings.ts";
import { EPOCH_ISO, syncFleetState } from "./syncState.ts";

freshHome();

it("moves its cursors forward only, but for the rewind of the rules'", () => {
  const later = syncFleetState({ lastSkillPullAt: "2026-02", lastPrefPullAt: "2026-02" });
  expect(later.lastSkillPullWriteAt).not.toBeNull();
  expect(syncFleetState({ lastSkillPullAt: "2026-01", lastPrefPullAt: "2026-01" })).toEqual(later);
  expect(syncFleetState({ resetPrefCursor: true, lastPrefPullAt: "2027" }).lastPrefPullAt).toBe(EPOCH_ISO);
});

it("keeps each recall once, and the last 500", () => {
  syncFleetState({ handledRecallKeys: Array.from({ length: 500 }, (_, n) => `k${n}`) });
  const { handledRecallKeys: keys } = syncFleetState({ handledRecallKeys: ["k7", "new"] });
  expect([keys.length, keys[0], ...keys.slice(-2)]).toEqual([500, "k1", "k499", "new"]);
});

it.each([
  [[], true],
  [{ lastSkillPullAt: 7, pushedHashes: "all", shareSkills: false }, false],
])("reads what is sound in the block %j", (fleetSync, shareSkills) => {
  saveSettings({ fleetSync: fleetSync as never });
  const expected = { lastSkillPullAt: null, pushedHashes: ["a"], shareSkills };
  expect(syncFleetState({ pushedHashes: ["a"] })).toMatchObject(expected);
});

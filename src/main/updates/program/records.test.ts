/*
 * Checks the poll limits, the day's counts and the life of a version's news. The last two go
 * through the files on disk: `store` plants raw text, the public functions run on it, and the
 * result is read back through them or from the file. Counts are cached in memory, so a planted day
 * is seen only when `initUpdateTelemetry` is called after `store`.
 */
import { mkdirSync, readFileSync, writeFileSync } from "node:fs";
import { expect, test } from "vitest";
import { freshHome } from "../../../../test/support/freshHome.ts";
import { localDay } from "../../base/time/localDay.ts";
import { appUpdatePath } from "../installer/folder.ts";
import { clampPollHours } from "./policy.ts";
import { getUpdateDiagnosticsNow, initUpdateTelemetry, noteUpdateEventNow } from "./updateTelemetry.ts";
import {
  dismissWhatsNew,
  getTarnelWhatsNew,
  normalizeReleaseNotes,
  reconcileWhatsNew,
  writeWhatsNew,
} from "./whatsNew.ts";

freshHome();

function store(name: string, text: string): void {
  mkdirSync(appUpdatePath(), { recursive: true });
  writeFileSync(appUpdatePath(name), text);
}

test("the poll interval stays within its limits", () => {
  // The text " " turns into 0 and "soon" into NaN, so both get the default of 4 hours. 0.01 is
  // lifted to 0.1, and 500 is cut to 168.
  const given = [undefined, " ", "soon", 0, -1, Number.POSITIVE_INFINITY, 0.01, 500, "2.5"];
  expect(given.map(clampPollHours)).toEqual([4, 4, 4, 4, 4, 4, 0.1, 168, 2.5]);
});

test("today's counts go on from the file, and begin afresh after another day's or a damaged one", () => {
  // 2.7 is floored to 2, and -3 reads as 0. The unknown "moon" goes under "other", where the
  // unknown reason noted below makes it 2. A zero leaves no key.
  const odd = { day: localDay(), later: 2.7, card_shown: -3, night_skipped: { busy: 2, moon: 1, not_idle: 0 } };
  store("update-day.json", JSON.stringify(odd));
  initUpdateTelemetry(() => "1.0.1-rc.1");
  noteUpdateEventNow("night_skipped", "install_did_not_start");
  const { staged, today } = getUpdateDiagnosticsNow();
  expect([staged, today.later, today.card_shown]).toEqual(["1.0.1-rc.1", 2, 0]);
  expect(today.night_skipped).toEqual({ busy: 2, other: 2 });

  for (const text of [JSON.stringify({ ...odd, day: "2020-01-01" }), "{"]) {
    store("update-day.json", text);
    initUpdateTelemetry(() => "v1");
    noteUpdateEventNow("card_shown");
    // Comparing the whole text also fixes the order of the keys and the missing line feed at the
    // end.
    expect(readFileSync(appUpdatePath("update-day.json"), "utf8")).toBe(
      `{"day":"${localDay()}","night_install":0,"night_skipped":{},"card_shown":1,"update_now":{},"later":0,"deferred_until_appointment_ends":0,"person_install":0}`,
    );
  }
  // "v1" doesn't begin with a digit, so it isn't passed on as a version.
  expect(getUpdateDiagnosticsNow().staged).toBeNull();
});

test("news are due from the first start of their version until they are put away", () => {
  // "3. " goes as a bullet, but "-three" keeps its dash because no space follows it.
  const releaseNotes = normalizeReleaseNotes([{ note: "<p>One</p>\r\n\n3. Two\n-three" }, null, { note: 4 }]);
  expect(releaseNotes).toEqual(["One", "Two", "-three"]);
  writeWhatsNew({
    fromVersion: "A",
    toVersion: "B",
    releaseNotes,
    downloadedAt: "",
    installedAt: null,
    dismissed: false,
  });
  // The order matters, since each step works on the record that the one before has left. "C" is
  // neither the old nor the new version, so reconciling with it deletes the file.
  const steps = [
    () => reconcileWhatsNew("A"),
    () => reconcileWhatsNew("B"),
    () => dismissWhatsNew("C"),
    () => dismissWhatsNew("B"),
    () => reconcileWhatsNew("C"),
    () => store("whats-new.json", "[]"),
  ];
  const pendingAfter = (step: () => void) => {
    step();
    return getTarnelWhatsNew()?.pending;
  };
  expect(steps.map(pendingAfter)).toEqual([false, true, true, false, undefined, undefined]);
});

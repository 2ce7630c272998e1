import { mkdirSync, writeFileSync } from "node:fs";
import { beforeEach, expect, it, vi } from "vitest";
import { makeEngineHome, setEngineVersion } from "../../../../dev/practice/engine/home.ts";
import { freshHome } from "../../../../test/support/freshHome.ts";
import { userDataPath } from "../../base/files/folders.ts";
import { activeEngineVersion } from "../ports.ts";
import { cmpSemver } from "./semver.ts";
import { engineAtLeast, getCuaVersionInfo } from "./versionInfo.ts";

vi.mock("electron", () => ({ app: { isPackaged: false, getAppPath: () => inHome("tarnel") } }));

const inHome = freshHome();
beforeEach(() => {
  makeEngineHome(inHome());
  activeEngineVersion.connect(() => null);
});

it.each([
  ["1.10.0", "1.9.9", 1],
  ["1.2.3", "1.2.3-rc.1", 1],
  ["1.2.3", "1.2.3+build-7", 1],
  ["1.2.3-alpha", "1.2.3-beta", 0],
  ["1.2", "1.2.0.9+build.7", 0],
  ["x.2b", "0.2.0", 0],
])("ranks %s and %s", (a, b, rank) => {
  expect([cmpSemver(a, b), cmpSemver(b, a)]).toEqual([rank, 0 - rank]);
});

it.each([
  ["0.3.93", null, "0.3.93", "bundled"],
  ["0.3.93", "0.3.93", "0.3.93", "ota"],
  ["0.4.0", "0.3.95", "0.4.0", "bundled"],
  [null, "0.3.95", "0.3.95", "ota"],
  [null, null, null, "unknown"],
])("of %s built in and %s over the air runs %s", (bundled, overTheAir, running, source) => {
  setEngineVersion(inHome(), bundled);
  activeEngineVersion.connect(() => overTheAir);
  expect(getCuaVersionInfo()).toMatchObject({ running, source, bundled });
});

it("opens a gate from its version on, keeps it shut for an unknown one, and looks in the checkout last", () => {
  expect(["0.3.42", "0.3.93", "0.3.100"].map(engineAtLeast)).toEqual([true, true, false]);
  setEngineVersion(inHome(), null);
  expect(engineAtLeast("0.0.0")).toBe(false);
  setEngineVersion(inHome("corvane-cua"), "0.5.0");
  expect(engineAtLeast("0.5.0")).toBe(true);
});

it.each([
  [{ compatible: true }, true, null],
  [{ engineApi: 2 }, true, "needs a newer Tarnel (engine API 2)"],
  [{}, true, "needs a newer Tarnel (requires 2.5.0+)"],
  [{ version: "0.3.93" }, false, null],
  [{ more: 1 }, false, null],
])("tells of the engine last seen: %j", (fields, updateAvailable, heldBackReason) => {
  const seen = { version: "0.4.1", minTarnelVersion: "2.5.0", engineApi: 1, compatible: false, seenAt: "", ...fields };
  mkdirSync(userDataPath("cua"), { recursive: true });
  writeFileSync(userDataPath("cua", "cua-last-seen.json"), JSON.stringify(seen));
  expect(getCuaVersionInfo()).toMatchObject({ updateAvailable, heldBackReason });
});

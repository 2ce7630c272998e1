/*
 * Checks when openCloudLane gives the engine a relay address and a token file, and how that file
 * follows the web app's token until the lane is closed. The key and token loaders are replaced by
 * functions that read two shared objects, so a test signs in or out by assigning to them. Fake
 * timers stand in for the 30-second refresh.
 */
import { existsSync, readFileSync, statSync } from "node:fs";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { testEngine } from "../../../../dev/practice/engine/testEngine.ts";
import { openCloudLane } from "./cloudLane.ts";

testEngine();

const page = vi.hoisted(() => ({ token: null as string | null }));
const workstation = vi.hoisted(() => ({ key: null as string | null }));
vi.mock("../process/apiKey.ts", () => ({ loadAnthropicApiKey: () => workstation.key }));
vi.mock("electron", () => ({ app: { isPackaged: false } }));
vi.mock("../../webApp/appJwt.ts", () => ({ getAppJwt: async () => page.token }));

beforeEach(() => {
  vi.stubEnv("TARNEL_TARGET_URL", "http://localhost:4000");
  vi.useFakeTimers();
});
afterEach(() => {
  vi.useRealTimers();
  vi.unstubAllEnvs();
});

test("the engine's calls go through the web app with a token that only this user can read", async () => {
  page.token = "first";
  const lane = await openCloudLane();
  const { CORVANE_CUA_LANE_URL: url, CORVANE_CUA_LANE_TOKEN_FILE: file = "" } = lane.env;
  expect([url, readFileSync(file, "utf8")]).toEqual(["http://localhost:4000", "first"]);
  expect(statSync(file).mode & 0o777).toBe(0o600);
  page.token = "second";
  // Exactly one refresh period. The async form also lets the awaited getAppJwt settle, so the file
  // is rewritten before it is read.
  await vi.advanceTimersByTimeAsync(30_000);
  expect(readFileSync(file, "utf8")).toBe("second");
  lane.close();
  page.token = "third";
  // Two more periods, because a refresh that outlived close would write the deleted file again.
  await vi.advanceTimersByTimeAsync(60_000);
  expect(existsSync(file)).toBe(false);
});

test("a run keeps its token when the web app is switched under it", async () => {
  page.token = "production's";
  const lane = await openCloudLane();
  // From here laneBase() differs from the base captured at opening, so the refresh skips its
  // write.
  vi.stubEnv("TARNEL_TARGET_URL", "http://localhost:4001");
  page.token = "staging's";
  await vi.advanceTimersByTimeAsync(30_000);
  expect(readFileSync(lane.env.CORVANE_CUA_LANE_TOKEN_FILE ?? "", "utf8")).toBe("production's");
  lane.close();
});

test("a local key, or nobody signed in, needs no lane", async () => {
  page.token = null;
  expect((await openCloudLane()).env).toEqual({});
  page.token = "token";
  // The token is still set, so the empty environment shows that a local key alone decides.
  workstation.key = "key";
  expect((await openCloudLane()).env).toEqual({});
});

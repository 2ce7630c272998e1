import { mkdirSync, mkdtempSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, beforeEach, expect, it, vi } from "vitest";
import { setRendererRecording } from "../webApp/claims/recordingClaims.ts";
import { nudgeDailySync, nudgeIdleRefresh } from "./nudges.ts";

const world = vi.hoisted(() => ({
  idleState: "active",
  loading: false,
  heard: [] as string[],
  payloads: [] as unknown[],
  token: "a token" as string | null,
  awakeMs: Number.POSITIVE_INFINITY,
  card: false,
}));

vi.mock("electron", () => ({
  app: { isPackaged: false },
  powerMonitor: {
    getSystemIdleState: () => world.idleState,
    getSystemIdleTime: () => (world.idleState === "active" ? 599 : 600),
  },
}));
vi.mock("../platform/idleness/sleep.ts", () => ({ msSinceResume: () => world.awakeMs }));
vi.mock("../overlay/current.ts", () => ({ isAutomationOverlayActive: () => world.card }));
vi.mock("../webApp/appJwt.ts", () => ({ getAppJwt: async () => world.token }));
vi.mock("./busy.ts", () => ({ screenBusy: () => false }));
vi.mock("../webApp/windows.ts", () => ({
  getMainAppWindow: () => ({
    isDestroyed: () => false,
    webContents: {
      isLoadingMainFrame: () => world.loading,
      getURL: () => "http://localhost/",
      send(channel: string, payload: unknown) {
        world.heard.push(channel.replace("tarnel:event:", ""));
        world.payloads.push(payload);
      },
    },
  }),
}));

const home = mkdtempSync(join(tmpdir(), "tarnel-nudges-"));
beforeEach(() => void vi.stubEnv("LOCALAPPDATA", home));
afterEach(() => {
  vi.unstubAllEnvs();
  Object.assign(world, { heard: [], payloads: [] });
});

it("asks for the day's sync once a day, when somebody is signed in and there, and nobody records", async () => {
  const hindrances = [{ loading: true }, { idleState: "locked" }, { token: null }];
  for (const hindrance of hindrances) {
    const before = { ...world };
    Object.assign(world, hindrance);
    await nudgeDailySync("2026-03-02");
    Object.assign(world, before);
  }
  setRendererRecording(true, 1);
  await nudgeDailySync("2026-03-02");
  expect(world.heard).toEqual([]);
  setRendererRecording(false, 1);
  await Promise.all(["2026-03-02", "2026-03-02"].map(nudgeDailySync));
  await nudgeDailySync("2026-03-03");
  expect(world.heard).toEqual(["dailySyncDue", "dailySyncDue"]);
});

it("asks once, and is no crash, when the settings can't be saved", async () => {
  vi.stubEnv("LOCALAPPDATA", join(home, "locked"));
  mkdirSync(join(home, "locked", "Corvane Tarnel", "settings.json"), { recursive: true });
  await nudgeDailySync("2026-03-04");
  await nudgeDailySync("2026-03-04");
  expect(world.heard).toEqual(["dailySyncDue"]);
});

it("offers a refresh once while nobody is there, and never on a locked screen", () => {
  for (const state of ["active", "locked", "idle", "idle", "active", "idle"]) {
    world.idleState = state;
    nudgeIdleRefresh();
  }
  expect(world.heard).toEqual(["idleRefreshDue", "idleRefreshDue"]);
  expect(world.payloads).toEqual([{ idleSeconds: 600 }, { idleSeconds: 600 }]);
});

it("counts no sleep as time in which nobody was there", () => {
  world.idleState = "idle";
  const heardAfter = (minutes: number) => {
    world.awakeMs = minutes * 60_000;
    nudgeIdleRefresh();
    return world.heard.length;
  };
  expect([0, 9, 10].map(heardAfter)).toEqual([0, 0, 1]);
});

it("offers no refresh under a card that waits for the person", () => {
  Object.assign(world, { idleState: "active", awakeMs: Infinity });
  nudgeIdleRefresh();
  Object.assign(world, { idleState: "idle", card: true });
  nudgeIdleRefresh();
  expect(world.heard).toEqual([]);
  world.card = false;
  nudgeIdleRefresh();
  expect(world.heard).toEqual(["idleRefreshDue"]);
});

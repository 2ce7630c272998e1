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
  wokeAt: 0,
  card: false,
}));

vi.mock("electron", () => ({
  app: { isPackaged: false },
  powerMonitor: {
    getSystemIdleState: () => world.idleState,
    getSystemIdleTime: () => (world.idleState === "active" ? 599 : 600),
  },
}));
vi.mock("../platform/idleness/sleep.ts", () => ({ systemResumedAtMs: () => world.wokeAt }));
vi.mock("../overlay/current.ts", () => ({ isAutomationOverlayActive: () => world.card }));
vi.mock("./busy.ts", () => ({ screenBusy: () => false }));
vi.mock("../webApp/windows.ts", () => ({
  getMainAppWindow: () => ({
    isDestroyed: () => false,
    webContents: {
      isLoadingMainFrame: () => world.loading,
      getURL: () => "http://localhost/",
      send: (channel: string) => world.heard.push(channel.replace("tarnel:event:", "")),
    },
  }),
}));

const home = mkdtempSync(join(tmpdir(), "tarnel-nudges-"));
beforeEach(() => void vi.stubEnv("LOCALAPPDATA", home));
afterEach(() => {
  vi.unstubAllEnvs();
  world.heard = [];
});

it("asks for the day's sync once a day, when the page is there and nobody records", () => {
  world.loading = true;
  nudgeDailySync("2026-03-02");
  world.loading = false;
  setRendererRecording(true, 1);
  nudgeDailySync("2026-03-02");
  expect(world.heard).toEqual([]);
  setRendererRecording(false, 1);
  for (const day of ["2026-03-02", "2026-03-02", "2026-03-03"]) nudgeDailySync(day);
  expect(world.heard).toEqual(["dailySyncDue", "dailySyncDue"]);
});

it("asks once, and is no crash, when the settings can't be saved", () => {
  vi.stubEnv("LOCALAPPDATA", join(home, "locked"));
  mkdirSync(join(home, "locked", "Corvane Tarnel", "settings.json"), { recursive: true });
  nudgeDailySync("2026-03-04");
  nudgeDailySync("2026-03-04");
  expect(world.heard).toEqual(["dailySyncDue"]);
});

it("offers a refresh once while nobody is there, and never on a locked screen", () => {
  for (const state of ["active", "locked", "idle", "idle", "active", "idle"]) {
    world.idleState = state;
    nudgeIdleRefresh();
  }
  expect(world.heard).toEqual(["idleRefreshDue", "idleRefreshDue"]);
});

it("counts no sleep as time in which nobody was there", () => {
  world.idleState = "idle";
  const heardAfter = (minutes: number) => {
    world.wokeAt = Date.now() - minutes * 60_000;
    nudgeIdleRefresh();
    return world.heard.length;
  };
  expect([0, 9, 10].map(heardAfter)).toEqual([0, 0, 1]);
});

it("offers no refresh under a card that waits for the person", () => {
  Object.assign(world, { idleState: "active", wokeAt: 0 });
  nudgeIdleRefresh();
  Object.assign(world, { idleState: "idle", card: true });
  nudgeIdleRefresh();
  expect(world.heard).toEqual([]);
  world.card = false;
  nudgeIdleRefresh();
  expect(world.heard).toEqual(["idleRefreshDue"]);
});

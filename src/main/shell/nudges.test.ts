import { mkdtempSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, beforeEach, expect, it, vi } from "vitest";
import { setRendererRecording } from "../webApp/claims/recordingClaims.ts";
import { nudgeDailySync, nudgeIdleRefresh } from "./nudges.ts";

const world = vi.hoisted(() => ({ idleState: "active", loading: false, heard: [] as string[], wokeAt: 0 }));

vi.mock("electron", () => ({
  app: { isPackaged: false },
  powerMonitor: {
    getSystemIdleState: () => world.idleState,
    getSystemIdleTime: () => (world.idleState === "active" ? 599 : 600),
  },
}));
vi.mock("../platform/idleness/sleep.ts", () => ({ systemResumedAtMs: () => world.wokeAt }));
vi.mock("./busy.ts", () => ({ screenBusy: () => false }));
vi.mock("../webApp/windows.ts", () => ({
  getMainAppWindow: () => ({
    isDestroyed: () => false,
    webContents: {
      isLoading: () => world.loading,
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

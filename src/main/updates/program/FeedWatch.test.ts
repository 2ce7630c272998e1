import { writeFileSync } from "node:fs";
import { afterEach, expect, test, vi } from "vitest";
import { freshHome } from "../../../../test/support/freshHome.ts";
import { FeedWatch } from "./FeedWatch.ts";
import type { FeedOffer } from "./feedClient.ts";
import { InstallLanes, type LaneDeps } from "./InstallLanes.ts";

const inHome = freshHome();
afterEach(() => vi.useRealTimers());

/** A visit goes on throughout, so a request shows on the card and nothing is installed. */
function watching() {
  vi.useFakeTimers({ now: new Date(2026, 11, 28, 10) });
  const world = { version: "9.0.1", build: 1, card: "", downloads: [] as (() => void)[] };
  const deps: Partial<LaneDeps> = {
    transcribing: () => true,
    showCard: (card) => void Object.assign(world, { card }),
    hideCard: () => void Object.assign(world, { card: "" }),
    note() {},
  };
  const lanes = new InstallLanes(deps as LaneDeps);
  const watch = new FeedWatch(lanes, async () => {
    const download = () => new Promise<string>((resolve) => world.downloads.push(() => resolve(inHome("Setup.exe"))));
    const { version } = world;
    return {
      version,
      isAvailable: version > "9",
      installer: { sha512: `${version} ${world.build}` },
      info: {},
      download,
    } as unknown as FeedOffer;
  });
  const arrive = async (afterMinutes = 0) => {
    await vi.advanceTimersByTimeAsync(afterMinutes * 60_000);
    world.downloads.shift()?.();
    await vi.advanceTimersByTimeAsync(0);
    return [lanes.staged?.version, world.card];
  };
  return { world, watch, arrive };
}

test.each([
  [true, 20, "after_appointment"],
  [true, 70, "available"],
  [false, 20, "available"],
])("asked by a person: %s; a download after %i minutes shows as %s", async (byPerson, minutes, card) => {
  const { watch, world, arrive } = watching();
  await watch.poll();
  expect(await watch.checkNow(byPerson)).toContain(byPerson ? "will apply when staged" : "installs overnight");
  expect(await arrive(minutes)).toEqual(["9.0.1", card]);
  expect(world.downloads).toEqual([]);
});

test("a request passes on to a newer version, but not through a withdrawal; a withdrawn download isn't staged", async () => {
  const { watch, world, arrive } = watching();
  const offered = async (version: string) => {
    world.version = version;
    await watch.poll();
  };
  await watch.checkNow(true);
  await arrive();
  await offered("9.0.2");
  expect(await arrive()).toEqual(["9.0.2", "after_appointment"]);
  await offered("0.0.1");
  await offered("9.0.3");
  await offered("0.0.1");
  expect(await arrive()).toEqual([undefined, ""]);
  await offered("9.0.4");
  expect(await arrive()).toEqual(["9.0.4", "available"]);
});

test("another installer under the staged version takes the file's place, so nothing is staged until it has passed", async () => {
  const { watch, world, arrive } = watching();
  await watch.checkNow(true);
  await arrive();
  world.build += 1;
  await watch.poll();
  expect(world.card).toBe("");
  expect(await arrive()).toEqual(["9.0.1", "after_appointment"]);
});

test("an installer that somebody changed since its check is found out", async () => {
  const { watch, arrive } = watching();
  await watch.poll();
  await arrive();
  writeFileSync(inHome("Setup.exe"), "another program");
  expect(await watch.installerIsAsChecked()).toBe(false);
});

import { afterEach, expect, test, vi } from "vitest";
import type { WhyNot } from "../installer/quitToInstall.ts";
import { InstallLanes } from "./InstallLanes.ts";

afterEach(() => vi.useRealTimers());

const MINUTE = 60_000;
const HOUR = 60 * MINUTE;
const pass = (ms: number) => vi.advanceTimersByTimeAsync(ms);

function lanesAt(hour: number) {
  vi.useFakeTimers({ now: new Date(2026, 11, 28, hour) });
  const world = {
    transcribing: false,
    idle: true,
    busy: {},
    interpreters: 0 as number | null,
    room: true,
    ready: true,
    refusal: null as WhyNot,
    whilePageGoes() {},
    recorder: true,
    card: null as string | null,
    notes: [] as string[],
    quits: [] as string[],
  };
  const free = { inflightChildren: 0, liveCallOverlayActive: false, automationOverlayActive: false };
  const lanes = new InstallLanes({
    busySignals: () => ({ ...free, rendererRecording: false, ...world.busy }),
    transcribing: () => world.transcribing,
    workstationIdle: () => world.idle,
    stopRecorders: async () => void Object.assign(world, { recorder: false }),
    startRecorder: () => void Object.assign(world, { recorder: true }),
    runtimeProcessesAlive: () => world.interpreters,
    runtimeChildCount: () => 0,
    hasRoom: () => world.room,
    installerReady: async () => world.ready,
    quitAndInstall: async (lane, whyNot) => {
      world.whilePageGoes();
      const refusal = whyNot();
      if (refusal) return refusal;
      world.quits.push(lane);
      return world.refusal;
    },
    showCard: (card) => void Object.assign(world, { card }),
    hideCard: () => void Object.assign(world, { card: null }),
    note: (...event) => void world.notes.push(event.join(" ")),
  });
  setInterval(() => lanes.tick(), 30_000);
  return { lanes, world };
}

test("by day it only offers; Later rests the card, and the night installs all the same", async () => {
  const { lanes, world } = lanesAt(14);
  lanes.stage("1.0.1", false);
  lanes.choose("later");
  await pass(4 * HOUR - MINUTE);
  expect(world.card).toBeNull();
  await pass(7 * HOUR);
  expect(world).toMatchObject({ card: "available", quits: [] });
  await pass(MINUTE + 8000);
  expect(world).toMatchObject({ card: "updating", quits: ["night"], recorder: false });
  expect(world.notes).toEqual(["card_shown", "later", "card_shown", "night_install"]);
  await pass(75_000);
  expect(world).toMatchObject({ card: "available", recorder: true });
});

test.each([
  ["not_idle", { idle: false }, false, 0],
  ["transcribing", { transcribing: true }, true, 0],
  ["busy", { busy: { inflightChildren: 1 } }, true, 0],
  ["busy", { busy: { liveCallOverlayActive: true } }, true, 0],
  ["busy", { busy: { automationOverlayActive: true } }, true, 0],
  ["runtime_locked", { interpreters: 1 }, true, 0],
  ["runtime_locked", { interpreters: null }, true, 0],
  ["disk_full", { room: false }, true, 0],
  ["busy", { refusal: "page_refused" }, true, 3],
  ["install_failed", { refusal: "not_started" }, true, 3],
])("a night is skipped once as %s for %o, and the next begins afresh", async (reason, trouble, critical, quits) => {
  const { lanes, world } = lanesAt(2);
  const { notes: _, quits: __, ...sound } = world;
  Object.assign(world, trouble);
  lanes.stage("1.0.1", critical);
  await pass(4 * HOUR);
  expect(world.notes.filter((note) => note.startsWith("night"))).toEqual([`night_skipped ${reason}`]);
  expect([world.quits.length, world.recorder]).toEqual([quits, true]);
  Object.assign(world, sound, { idle: !critical });
  await pass(19 * HOUR + 10_000);
  expect(world.notes.at(-1)).toBe("night_install");
});

test("a request waits for the visit's end and the quiet after it, however often it is put off", async () => {
  const { lanes, world } = lanesAt(10);
  lanes.stage("1.0.1", true);
  expect(lanes.requestNow("card")).toBe("installing");
  for (let visits = 0; visits < 4; visits += 1) {
    world.transcribing = true;
    await pass(10 * MINUTE);
    expect(world).toMatchObject({ card: visits ? null : "after_appointment", quits: [] });
    lanes.choose("hide");
    world.transcribing = false;
    await pass(2 * MINUTE);
    expect(world.card).toBeNull();
    await pass(30_000);
    expect(world.card).toBe("updating");
  }
  await pass(8000);
  expect(world.notes).toEqual(["card_shown", "update_now card", "deferred_until_appointment_ends", "person_install"]);
});

test("the third deferral stands a request down, and the card offers the update again", async () => {
  const { lanes, world } = lanesAt(10);
  world.refusal = "not_started";
  lanes.stage("1.0.1", false);
  lanes.requestNow("human");
  await pass(HOUR);
  expect(world).toMatchObject({ card: "available", quits: ["person", "person", "person"], recorder: true });
  expect(world.notes).toEqual(["card_shown", "update_now human"]);
});

test("on a full disk a request waits, and nobody is told otherwise; it installs once there is room", async () => {
  const { lanes, world } = lanesAt(10);
  Object.assign(world, { room: false, transcribing: true });
  lanes.stage("1.0.1", false);
  expect(lanes.requestNow("human")).toBe("disk_full");
  world.transcribing = false;
  await pass(HOUR);
  expect(world).toMatchObject({ card: "disk_full", quits: [] });
  world.room = true;
  await pass(MINUTE);
  expect(world).toMatchObject({ card: "updating", quits: ["person"] });
});

test("what is withdrawn during the notice, or gone from the disk, is not installed", async () => {
  const { lanes, world } = lanesAt(10);
  lanes.stage("1.0.1", false);
  lanes.requestNow("card");
  expect(lanes.unstage("withdrawn")).toBe(true);
  lanes.stage("1.0.2", false);
  await pass(MINUTE);
  expect(world).toMatchObject({ card: "available", quits: [] });
  world.ready = false;
  lanes.requestNow("card");
  await pass(MINUTE);
  expect([lanes.staged, world.card, world.quits]).toEqual([null, null, []]);
});

test("a run that begins while the page lets go, or a withdrawal then, calls the installer off", async () => {
  const { lanes, world } = lanesAt(10);
  world.whilePageGoes = () => Object.assign(world, { busy: { inflightChildren: 1 } });
  lanes.stage("1.0.1", false);
  lanes.requestNow("card");
  await pass(MINUTE);
  expect(world).toMatchObject({ card: "waiting", quits: [], recorder: true });
  world.whilePageGoes = () => lanes.unstage("withdrawn");
  world.busy = {};
  await pass(MINUTE);
  expect(world).toMatchObject({ card: null, quits: [], recorder: true });
});

test("the log says once that a failing probe keeps an update waiting", async () => {
  const { lanes, world } = lanesAt(2);
  const said = vi.spyOn(process.stderr, "write");
  Object.defineProperty(world, "idle", {
    get() {
      throw new Error("no answer");
    },
  });
  lanes.stage("1.0.1", false);
  await pass(HOUR);
  expect([said.mock.calls.filter(([line]) => String(line).includes("no answer")).length, world.quits]).toEqual([1, []]);
});

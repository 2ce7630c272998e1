/*
 * Drives a real `GuardedReloadSlot` under fake timers and judges it by how often the page
 * reloaded, which lines the log got and which incidents were reported. Before each test a fresh
 * page, `world`, `stuck` list and slot are made; the slot reaches the first three through
 * callbacks, so a test changes the conditions in the middle of a wait by assigning to them. The
 * page runs the real probe script, so what a test puts in `watch` passes through the same asking
 * and parsing as in the program. The last two tests leave the slot aside and check the parsing of
 * reasons and the polling for deployments.
 */
import { EventEmitter } from "node:events";
import { runInNewContext } from "node:vm";
import type { WebContents } from "electron";
import { afterEach, beforeEach, expect, it, vi } from "vitest";
import { log } from "../../base/log.ts";
import { createWebRefreshTickState, runPollTick } from "./deploymentPoll.ts";
import { GuardedReloadSlot } from "./GuardedReloadSlot.ts";
import { type ReloadSignals, stuckIncidentReason } from "./gate.ts";
import { parsePageAnswer } from "./pageAnswer.ts";

// Spying keeps the real `log` working and records its calls, which `lines` reads back.
vi.mock("../../base/log.ts", { spy: true });

/**
 * Nothing is in use here, so a test names just the signal that it wants to hold the reload.
 */
const QUIET: ReloadSignals = {
  inflightChildren: 0,
  liveCallOverlayActive: false,
  automationOverlayActive: false,
  rendererRecording: false,
  pageBusyClaim: false,
  roomStartInFlight: false,
  roomCheckInFlight: false,
  micReleasedAgoMs: null,
  systemIdleSeconds: 3600,
};
const SAYS_YES = { deploymentId: "d1", safeToReload: () => ({ ok: true }) };

/** Runs the real probe against what a test puts in the page. */
class Page extends EventEmitter {
  /**
   * With undefined here the probe finds no watch and returns `v: 0`, which is read as a page that
   * hasn't answered.
   */
  watch: unknown = SAYS_YES;
  hangs = false;
  refuses = false;
  reloads = 0;

  mainFrame = {
    executeJavaScript: (code: string): Promise<unknown> => {
      // Never settles, so the two-second limit in `askPage` has to end the wait.
      if (this.hangs) return new Promise(() => {});
      // The script runs in a realm of its own; the clone hands back plain data of this realm,
      // without live references into the page.
      return Promise.resolve(structuredClone(runInNewContext(code, { __corvaneVersionWatch: this.watch })));
    },
  };

  /**
   * The result comes 100 ms after the call, as an event. The failed load before it belongs to a
   * subframe (its last argument is false) and mustn't pass for the end of the reload.
   */
  reload(): void {
    if (!this.refuses) this.reloads += 1;
    setTimeout(() => {
      // A frame inside the old page, which is still there.
      this.emit("did-fail-load", {}, -106, "ERR_INTERNET_DISCONNECTED", "https://elsewhere.example/", false);
      this.emit(this.refuses ? "will-prevent-unload" : "did-navigate");
    }, 100);
  }
}

let page: Page;
/**
 * Null `signals` means that the probe failed, null `page` that there is no window. A resume at
 * -Infinity makes the time since then infinite.
 */
let world: { page: Page | null; signals: Partial<ReloadSignals> | null; resumedAtMs: number };
let stuck: string[];
let slot: GuardedReloadSlot;

const minutes = (count: number) => vi.advanceTimersByTimeAsync(count * 60_000);
const lines = () => vi.mocked(log).mock.calls.map(([tag, line]) => `[${tag}] ${line}`);
/** Asks for a reload, and lets its first check end. */
const ask = async (cause: "engine" | "web", deploymentId = "d2") => {
  // Not awaited, since the fake clock has to move before the check can end. The 2500 ms outlast
  // the 2000 ms that a hanging page is given.
  void slot.schedule(`for the ${cause}`, { cause, deploymentId });
  await vi.advanceTimersByTimeAsync(2500);
};

beforeEach(() => {
  vi.useFakeTimers();
  vi.mocked(log).mockClear();
  page = new Page();
  world = { page, signals: {}, resumedAtMs: -Infinity };
  stuck = [];
  slot = new GuardedReloadSlot({
    mainPage: () => world.page as unknown as WebContents,
    // Null must get through as null; spreading it over `QUIET` would turn a failed probe into an
    // idle workstation.
    probeSignals: () => world.signals && { ...QUIET, ...world.signals },
    msSinceResume: () => performance.now() - world.resumedAtMs,
    reportStuck: (_, detail) => stuck.push(stuckIncidentReason(detail)),
  });
});
afterEach(() => void vi.useRealTimers());

// At 119 seconds the input is one second short of the 120 that let an engine's reload through in a
// later test. The 300 minutes run past the four-hour escape, which none of these signals gives way
// to.
it.each<[string, Partial<ReloadSignals> | null]>([
  ["mic-claim", { rendererRecording: true }],
  ["page-claim", { pageBusyClaim: true }],
  ["room-start", { roomStartInFlight: true }],
  ["room-check", { roomCheckInFlight: true }],
  ["live-call", { liveCallOverlayActive: true }],
  ["automation", { automationOverlayActive: true }],
  ["input-idle", { systemIdleSeconds: 119 }],
  ["no-signals", null],
])("waits for %s however long it takes, says so once, and then reloads once", async (reason, signals) => {
  world.signals = signals;
  await ask("engine");
  await minutes(300);
  expect([page.reloads, stuck]).toEqual([0, [`reload_wait=${reason};page=ok`]]);
  world.signals = {};
  await minutes(10);
  expect(page.reloads).toBe(1);
  // Two lines for more than five hours: a wait whose reason stays the same isn't logged again.
  expect(lines()).toEqual([`[cua-update] reload waits: ${reason} (page ok)`, "[cua-update] for the engine (page ok)"]);
});

it("never reloads a page that says no, and reports only the reasons that it knows", async () => {
  // The probe turns 7 into a string that is no slug, and the capitalised word is none either.
  // "unsaved" alone is kept, and "other" is added for the two that were dropped.
  page.watch = { safeToReload: () => ({ ok: false, reasons: ["unsaved", "Whitford", 7] }) };
  await ask("web");
  await minutes(300);
  expect([page.reloads, stuck]).toEqual([0, ["reload_wait=page-busy;page=busy;reasons=unsaved,other"]]);
});

// The last column is the number of reloads. The escape overrides a running child, but an answering
// page with input 120 seconds ago still waits; one that has never answered goes ahead at the same
// 120.
it.each([
  ["answers", SAYS_YES, { inflightChildren: 1 }, 1],
  ["answers, with somebody near", SAYS_YES, { systemIdleSeconds: 120 }, 0],
  ["has never answered, with somebody near", undefined, { systemIdleSeconds: 120, inflightChildren: 1 }, 1],
])("after four hours, a page that %s", async (_, watch, signals, reloads) => {
  page.watch = watch;
  world.signals = signals;
  await ask("web");
  // 239 minutes are just short of the four hours and two more pass them. The incident is reported
  // whether or not the escape reloads.
  await minutes(239);
  expect([page.reloads, stuck.length]).toEqual([0, 0]);
  await minutes(2);
  expect([page.reloads, stuck.length]).toEqual([reloads, 1]);
  expect(lines().filter((line) => line.includes("[stuck-gate escape]"))).toHaveLength(reloads);
});

it("gives both causes one reload, at the lower floor", async () => {
  world.signals = { systemIdleSeconds: 120 };
  await ask("web");
  // Alone, the web's reload wants 900 seconds without input, so 120 hold it. Once the engine
  // joins, its lower floor holds for both.
  expect(slot.pending()).toMatchObject({ engine: false, web: true, webDeploymentId: "d2", idleFloorS: 900 });
  await ask("engine");
  await minutes(60);
  expect([page.reloads, slot.pending()]).toEqual([1, null]);
});

it("leaves a page alone that runs the newest deployment; an engine's reload then counts from its own request", async () => {
  world.signals = { inflightChildren: 1 };
  await ask("web", "d1");
  expect(lines()).toEqual(["[web-refresh] pending reload cancelled: the window already runs web deployment d1"]);

  await ask("web");
  await minutes(200);
  await ask("engine");
  await ask("web", "d3");
  // Without a `deploymentId` on the watch, the probe falls back to `state().own`.
  page.watch = { state: () => ({ own: "d3" }), safeToReload: SAYS_YES.safeToReload };
  slot.rendererLoaded();
  await minutes(0.25);
  expect(lines().at(-2)).toContain("d3; the engine reload still waits");
  // The web's request is well over four hours old by now, but the engine's is about 238 minutes
  // old, so no escape yet. Three more minutes take it past 240.
  await minutes(238);
  expect(page.reloads).toBe(0);
  await minutes(3);
  expect(lines().at(-1)).toBe("[cua-update] for the engine [stuck-gate escape] (page ok)");
});

it.each<[string, Partial<Page>, string]>([
  ["throws", { watch: { safeToReload: () => JSON.parse("") } }, ""],
  ["answers rubbish", { watch: { safeToReload: () => ({ ok: "yes" }) } }, ""],
  ["hangs", { hangs: true }, ": timeout"],
])("holds for ten minutes a page that has answered and now %s", async (_, trouble, timeout) => {
  // Input just now blocks the reload while the page gives its one good answer; without that answer
  // there would be no hold to test.
  world.signals = { systemIdleSeconds: 0 };
  await ask("engine");
  Object.assign(page, trouble);
  world.signals = {};
  await minutes(10);
  expect(lines().at(-1)).toBe(`[cua-update] reload waits: page-silent (page silent after answering${timeout})`);
  await minutes(2);
  expect(lines().at(-1)).toBe(`[cua-update] for the engine (page silent${timeout}, silent hold over)`);
});

it("doesn't take an answer for that of the document which came meanwhile", async () => {
  world.signals = { systemIdleSeconds: 0 };
  void slot.schedule("for the engine");
  // Nothing is awaited since `schedule`, so the answer of the old document is still under way.
  // Were it believed, the log would say "page ok".
  slot.documentChanged(page as unknown as WebContents);
  page.watch = undefined;
  await minutes(1);
  expect(lines().at(-1)).toBe("[cua-update] reload waits: input-idle (page silent)");
});

it("gives a silent page 25 minutes after the microphone was seen", async () => {
  page.watch = undefined;
  world.signals = { roomStartInFlight: true };
  await ask("engine");
  // `micReleasedAgoMs` stays null throughout, so the grace rests on the room start that the slot
  // saw at its first check.
  world.signals = {};
  await minutes(24);
  expect(lines().at(-1)).toContain("mic-grace");
  await minutes(1);
  expect(page.reloads).toBe(1);
});

// The system goes on reporting 3600 idle seconds, but the machine has just resumed, so the floor
// has to pass in waking time: 15 minutes for the web is its 900 seconds.
it.each([
  ["engine", SAYS_YES, 2],
  ["engine", undefined, 5],
  ["web", SAYS_YES, 15],
] as const)("counts no sleep as idle time (%s, %o: %d minutes)", async (cause, watch, wait) => {
  page.watch = watch;
  world.resumedAtMs = performance.now();
  await ask(cause);
  await minutes(wait - 1);
  expect(page.reloads).toBe(0);
  await minutes(1);
  expect(page.reloads).toBe(1);
});

it("keeps a reload that the page refuses, with its age and what was asked for meanwhile", async () => {
  page.refuses = true;
  void slot.schedule("for the engine");
  // 50 ms fall between the call to `reload` and its event, so the web's request arrives while a
  // reload is being tried.
  await vi.advanceTimersByTimeAsync(50);
  await ask("web");
  await minutes(241);
  expect(stuck).toEqual(["reload_wait=page-refused;page=ok"]);
  page.refuses = false;
  await minutes(10);
  expect(page.reloads).toBe(1);
  // The refused try left no line of its own, and the later request gives the tag and text.
  expect(lines()).toEqual([
    "[web-refresh] reload waits: page-refused (page ok)",
    "[web-refresh] for the web (page ok)",
  ]);
});

it("asks a new window anew, and drops the reload without one", async () => {
  void slot.schedule("for the engine");
  // The window goes while its page is being asked, so that answer is void; the next round finds no
  // window and drops the reload.
  world.page = null;
  await minutes(5);
  expect(lines()).toEqual([
    "[cua-update] reload waits: window-changed (new window asked next)",
    "[cua-update] pending reload dropped: no window",
  ]);
});

// Nine slugs exceed the eight allowed, so seven stay and "other" takes the eighth place. A
// repeated slug is merely merged, and an "other" that the page gave itself isn't added twice.
it.each([
  [[..."abcdefghi"], [..."abcdefg", "other"]],
  [
    ["a", "no good", "b", "a"],
    ["a", "b", "other"],
  ],
  [
    ["other", 7, "a"],
    ["other", "a"],
  ],
])("reads the reasons %j as %j", (reasons, read) => {
  expect(parsePageAnswer({ v: 1, ok: false, reasons }).reasons).toEqual(read);
});

it("takes the first deployment as it is, and reports a long silence of the web app once", async () => {
  const state = createWebRefreshTickState();
  const told: string[] = [];
  // Feeds one tick per id, and hands over what was told since the last call, emptying the list.
  const see = async (...ids: (string | null)[]) => {
    for (const id of ids) {
      await runPollTick(state, {
        observe: async () => id,
        scheduleReload: (_, id) => told.push(id),
        reportFailureStreak: () => told.push("silence"),
      });
      await minutes(60);
    }
    return told.splice(0);
  };
  // The first "a" becomes the baseline untold, and two nulls in a row are too few to report. The
  // third is told, once, until an id comes and the count starts again.
  expect(await see(null, "a", "a", null, null, "b", "b", "a")).toEqual(["b", "a"]);
  expect(await see(null, null, null)).toEqual(["silence"]);
  expect(await see(null, null, "a", null, null)).toEqual([]);
  expect(await see(null)).toEqual(["silence"]);
});

/*
 * Runs whole repairs against a fake clock, a real latch file and fakes for whatever would touch
 * the network, the screen or a process. The fakes leave their effects in a world object, and
 * outcomeOf starts a repair, moves the clock and returns its reason or bare outcome. The tests
 * then compare the world, the latch file and the commit gate. That gate outlives a repairer, so it
 * is ended after each test along with the fake timers. The last test calls the latch functions
 * alone, with times given as plain numbers.
 */
import { writeFileSync } from "node:fs";
import { afterEach, expect, test, vi } from "vitest";
import { builtWith } from "../../../../test/support/builtWith.ts";
import { freshHome } from "../../../../test/support/freshHome.ts";
import { endRepairCommit, interruptRepairCommit, isRepairCommitting } from "../../engine/gates/repairCommit.ts";
import { latchVerdict, parseLatch, reconcileLatchAfterProbe, recordAttempt, withCommandId } from "./latch.ts";
import { fileLatchStore } from "./latchStore.ts";
import type { RepairRequest } from "./outcome.ts";
import { createRuntimeRepairer, type RepairerDeps } from "./repairer.ts";

const inHome = freshHome();
const latch = fileLatchStore(() => inHome("latch.json"));
const HOUR = 3_600_000;
const sha512 = `${"A".repeat(86)}==`;
/**
 * The async form lets promise callbacks run between timers, so a repair that awaits and then waits
 * can get ahead.
 */
const pass = (ms: number) => vi.advanceTimersByTimeAsync(ms);
const feedOf = (version: string) => async () => `{version: "${version}", path: a.exe, sha512: "${sha512}"}`;
const fails = () => Promise.reject(new Error("no"));

/**
 * A call begins after the installer was agreed to and before it starts. Only a whyNot asked this
 * late can see it.
 */
const callWhilePageGoes: RepairerDeps["quitToInstall"] = async (_path, whyNot) => {
  interruptRepairCommit("live_call");
  return whyNot();
};

afterEach(() => {
  vi.useRealTimers();
  endRepairCommit();
});

/**
 * The changes are spread last, so a test replaces just what it names. The hour is local: at 2 an
 * automatic repair is through within ten minutes, while at 10 it still waits an hour later.
 */
function repairerAt(hour: number, changes: Partial<RepairerDeps> = {}) {
  vi.useFakeTimers({ now: new Date(2026, 11, 28, hour) });
  builtWith({ publisherDn: "CN=Maker" });
  const world = { notice: false, recorder: true, installs: 0, incidents: [] as unknown[] };
  const repairer = createRuntimeRepairer({
    isPackaged: () => true,
    cuaHomeOverride: () => false,
    appVersion: "1.2.3",
    latch,
    report: ({ escalationReason }) => void world.incidents.push(escalationReason),
    feedConfig: () => ({ baseUrl: "https://feed.example/", channel: "latest" }),
    fetchText: feedOf("1.2.3"),
    updateNow: async ({ skipIdle }) => `checked, ${skipIdle}`,
    download: async () => ({ path: "a.exe", sha512, size: 1 }),
    verifySignature: async () => ({ status: "Valid", subject: "CN=Maker", productVersion: "1.2.3" }),
    sha512File: async () => sha512,
    discardDownload() {},
    busy: () => null,
    workstationIdle: () => true,
    showNotice() {
      world.notice = true;
      return { stillOurs: () => true, close: () => void Object.assign(world, { notice: false }) };
    },
    async endEngineChildren() {
      world.recorder = false;
      return true;
    },
    // The recorder comes back only if the commit has already ended, so a final recorder of true
    // also proves that order.
    restartRecorder: () => void Object.assign(world, { recorder: !isRepairCommitting() }),
    async quitToInstall(_path, whyNot) {
      const refusal = whyNot();
      if (!refusal) world.installs += 1;
      return refusal;
    },
    ...changes,
  });
  // The clock must move before completion is awaited, or a repair that waits on a timer would
  // never end.
  async function outcomeOf(request: RepairRequest = { trigger: "self_check" }) {
    const { completion } = await repairer.start(request);
    await pass(HOUR / 6);
    const { outcome, reason } = await completion;
    return reason ?? outcome;
  }
  return { repairer, world, outcomeOf };
}

// By semantic versioning 1.2.3-rc.1 comes before 1.2.3, hence feed_older; 1.2.3+7 ranks the same
// but is another text, hence the mismatch. Base64 tells case apart, so a lower-cased hash is a
// different one. The last row fails with a plain error, which has no reason to give.
test.each<[string, Partial<RepairerDeps>]>([
  ["feed_unconfigured", { feedConfig: () => null }],
  ["feed_unreachable", { fetchText: fails }],
  ["feed_invalid", { fetchText: async () => "<html>: [" }],
  ["feed_older", { fetchText: feedOf("1.2.3-rc.1") }],
  ["feed_version_mismatch", { fetchText: feedOf("1.2.3+7") }],
  ["update_failed", { fetchText: feedOf("1.2.4"), updateNow: async () => "disabled (…)" }],
  ["download_failed", { download: fails }],
  ["hash_mismatch", { download: async () => ({ path: "", sha512: "", size: 1 }) }],
  ["hash_mismatch", { sha512File: fails }],
  ["hash_mismatch", { sha512File: async () => sha512.toLowerCase() }],
  ["signature_invalid", { verifySignature: fails }],
  ["publisher_mismatch", { verifySignature: async () => ({ status: "Valid", subject: "CN=X", productVersion: "" }) }],
  ["runtime_locked", { endEngineChildren: async () => false }],
  ["busy_deferrals", { busy: ({ ownNoticeUp }) => (ownNoticeUp ? "recording" : null) }],
  ["busy_deferrals", { endEngineChildren: async () => interruptRepairCommit("recording") === undefined }],
  ["busy_deferrals", { showNotice: () => ({ stillOurs: () => false, close() {} }) }],
  ["busy_deferrals", { quitToInstall: async () => "page_refused" }],
  ["busy_deferrals", { quitToInstall: callWhilePageGoes }],
  ["latch_unwritable", { latch: { read: () => null, write: () => false } }],
  ["spawn_failed", { quitToInstall: async (_path, whyNot) => whyNot() ?? "not_started" }],
  ["declined", { quitToInstall: fails }],
])("%s installs nothing, and leaves everything running", async (reason, changes) => {
  const { world, outcomeOf } = repairerAt(2, changes);
  expect(await outcomeOf()).toBe(reason);
  expect(world).toMatchObject({ installs: 0, notice: false, recorder: true });
  // Some rows end before a latch file is written, and its absence counts as nothing awaited.
  expect([isRepairCommitting(), latch.read()?.awaitingVerdict ?? false]).toEqual([false, false]);
  if (reason !== "declined") expect(world.incidents.at(-1)).toBe(reason);
});

test("an automatic repair waits for the night, an idle desk and room on the disk; a program that then goes on running works again", async () => {
  let idle = false;
  const path = inHome("a.exe");
  writeFileSync(path, "a");
  const download = async () => ({ path, sha512, size: 1 });
  const { repairer, world } = repairerAt(22, { workstationIdle: () => idle, download });
  expect(await repairer.start({ trigger: "self_check" })).toMatchObject({ state: "reinstalling" });
  // It is now 02:00: night has come, but the desk is in use, so the repair is still in flight.
  await pass(4 * HOUR);
  expect(await repairer.start({ trigger: "import_error" })).toMatchObject({ state: "in_flight" });
  idle = true;
  // Linux says that there is no room at all.
  Object.assign(process, { resourcesPath: "/proc" });
  await pass(HOUR);
  expect(world).toMatchObject({ installs: 0, notice: false });
  Object.assign(process, { resourcesPath: inHome() });
  await pass(70_000);
  expect([world.installs, world.notice, isRepairCommitting()]).toEqual([1, true, true]);
  // The program didn't quit after the installer started, so the commit is given up and the
  // recorder returns.
  await pass(75_000);
  expect([world.notice, world.recorder, isRepairCommitting()]).toEqual([false, true, false]);
  // The one automatic evaluation is spent. A remote request gets past that, but without force it
  // meets the latch that still awaits its verdict.
  expect(await repairer.start({ trigger: "import_error" })).toMatchObject({ reason: "already_evaluated" });
  expect(await repairer.start({ trigger: "remote" })).toMatchObject({ reason: "latch_awaiting_verdict" });
});

test("a remote command takes over from one that waits for the night, and runs once", async () => {
  const { repairer, world, outcomeOf } = repairerAt(10);
  const automatic = await repairer.start({ trigger: "self_check" });
  await pass(HOUR);
  const command = { trigger: "remote", commandId: "c-1", force: true } as const;
  expect(await outcomeOf(command)).toBe("installer_spawned");
  expect(await automatic.completion).toMatchObject({ reason: "superseded_by_remote" });
  expect([world.incidents, latch.read()?.pendingCommandId]).toEqual([["reinstall_forced"], "c-1"]);
  // The id is looked up before force is weighed, so even a forced command can't run twice.
  expect(await outcomeOf(command)).toBe("command_replayed");
});

test("a newer version is the updater's; a damaged latch blocks all but a forced command", async () => {
  const { repairer, outcomeOf } = repairerAt(10, { fetchText: feedOf("1.2.4") });
  writeFileSync(inHome("latch.json"), "{");
  expect(await outcomeOf({ trigger: "self_check", force: true })).toBe("latch_corrupt");
  // Recording c-1 replaces the damaged file with a readable latch that carries gaveUp. The ban
  // stays, under another reason.
  expect(await outcomeOf({ trigger: "remote", commandId: "c-1" })).toBe("latch_gave_up");
  const { summary } = await repairer.start({ trigger: "remote", force: true });
  expect(summary).toBe("newer 1.2.4 on the feed — updater: checked, true");
});

test("the latch allows two repairs that help, a day apart, and none after one that didn't", () => {
  // On a timeout the reconciling returns null, and the attempt stays as it was recorded.
  const after = (before: ReturnType<typeof parseLatch>, verdict: "ok" | "fail" | "timeout") => {
    const attempt = recordAttempt(before, "1", 0);
    return reconcileLatchAfterProbe(attempt, "1", verdict)?.latch ?? attempt;
  };
  const once = after(withCommandId(null, "0", "c-1"), "ok");
  const verdictAfter = (hours: number) => latchVerdict(once, "1", hours * HOUR);
  // The last one is by a clock that was days ahead, and has been put right since.
  expect([23, 25, -72].map(verdictAfter)).toEqual(["latch_within_24h", null, null]);
  expect(once.commandIds).toEqual(["c-1"]);
  // At 99 hours the day's rest is over, so the state itself must block: a second success reaches
  // the cap of two, and a bare version is read as the older form, with one attempt.
  const later = [after(once, "ok"), after(once, "fail"), after(once, "timeout"), parseLatch({ version: "1" })];
  expect(later.map((each) => latchVerdict(each, "1", 99 * HOUR))).toEqual([
    "latch_success_cap",
    "latch_gave_up",
    "latch_awaiting_verdict",
    "latch_already_attempted",
  ]);
  expect(later.map((each) => latchVerdict(each, "2", 0))).toEqual([null, null, null, null]);
});

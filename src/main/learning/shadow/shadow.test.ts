// With the practice's engine as real children. The program's clock moves only when a test moves it.
import { existsSync, mkdirSync, mkdtempSync, readFileSync, rmdirSync } from "node:fs";
import { hostname, tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { makeEngineHome } from "../../../../dev/practice/engine/home.ts";
import { tellRecorder, writeJson } from "../../../../dev/practice/engine/traces/recording.ts";
import { type EngineWishes, letGo, wish } from "../../../../dev/practice/engine/wishes.ts";
import { until } from "../../../../test/patience.ts";
import { whileUnwritable } from "../../../../test/support/fileTrouble.ts";
import { getSettings } from "../../base/settings.ts";

const MINUTE = 60_000;
const ACCEPT = { accepted: true, clinicId: " ", grantedBy: "Dr. Okafor", retentionDays: 90 };
const REVOKE = { accepted: false };

const notices = vi.hoisted(() => [] as unknown[]);
vi.mock("../../webApp/broadcast.ts", () => ({
  broadcast: ({ name }: { name: string }, payload: unknown) => name.endsWith("Proposals") && notices.push(payload),
}));

const load = async () => ({
  ...(await import("./consent.ts")),
  ...(await import("./recorder.ts")),
  ...(await import("./mining.ts")),
  ...(await import("./miningSchedule.ts")),
  ...(await import("./proposals.ts")),
  ...(await import("./shadowLearning.ts")),
  ...(await import("./state.ts")),
  ...(await import("../../engine/ports.ts")),
  ...(await import("../../engine/gates/agentActivity.ts")),
  ...(await import("../../engine/gates/backgroundGate.ts")),
  ...(await import("../../engine/process/children.ts")),
});

let home: string;
let shadow: Awaited<ReturnType<typeof load>>;
let said: string;

beforeEach(async () => {
  home = makeEngineHome(mkdtempSync(join(tmpdir(), "shadow-")));
  for (const name of ["CORVANE_CUA_HOME", "LOCALAPPDATA"]) vi.stubEnv(name, home);
  engineWill({});
  notices.length = 0;
  said = "";
  vi.spyOn(process.stderr, "write").mockImplementation((text) => {
    said += text;
    return true;
  });
  vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout", "setInterval", "clearInterval", "Date", "performance"] });
  vi.resetModules();
  shadow = await load();
});

afterEach(async () => {
  shadow.shutdownShadowLearning();
  shadow.killEveryEngineChild();
  await until(() => shadow.runtimeChildCount() + shadow.inflightChildCount() === 0);
  vi.useRealTimers();
  vi.restoreAllMocks();
});

const engineWill = (wishes: EngineWishes) => wish(home, { paceMs: 10, ...wishes });
const enginesConsent = () => JSON.parse(readFileSync(join(home, "shadow/consent.json"), "utf8"));
const engineConsents = () => enginesConsent().active;
const down = (reason: string) => until(() => shadow.recorderStatus.downReason === reason);
const quiet = () => until(() => shadow.inflightChildCount() === 0 && !shadow.passInFlight());

async function recording(): Promise<void> {
  expect(await shadow.setShadowConsent(ACCEPT)).toMatchObject({ ok: true, enabled: true });
  await until(() => shadow.recorderStatus.events > 0);
  await quiet();
}

test("a revoke overtakes an accept, which starts nothing; an accept waits for a revoke", async () => {
  engineWill({ holdsAt: "consent set" });
  const accepted = shadow.setShadowConsent(ACCEPT);
  await until(() => shadow.inflightChildCount() === 1);
  const revoked = shadow.setShadowConsent(REVOKE);
  expect(shadow.shadowIsOn()).toBe(false);
  letGo(home);
  expect(await accepted).toMatchObject({ ok: false, enabled: false, error: "consent was revoked" });
  expect(await revoked).toMatchObject({ ok: true, purgedSessions: 0 });
  expect([engineConsents(), shadow.recorderStatus.sinceTs, shadow.runtimeChildCount()]).toEqual([false, null, 0]);

  const answers = await Promise.all([ACCEPT, REVOKE, ACCEPT].map(shadow.setShadowConsent));
  expect(answers.map(({ ok, enabled }) => `${ok} ${enabled}`)).toEqual(["false false", "true false", "true true"]);
  await until(() => shadow.recorderStatus.running);
  expect(shadow.shadowSettings()).toMatchObject({ enabled: true, clinicId: hostname(), docVersion: "practice-1" });
  expect(enginesConsent()).toMatchObject({ active: true, retention_days: 90 });
});

test.each(["a failed accept", "a settings save"])("%s stops the recorder and purges nothing", async (how) => {
  await recording();
  if (how === "a settings save") {
    shadow.patchShadowSettings({ enabled: false });
    await shadow.stopShadowIfSwitchedOff();
  } else {
    engineWill({ fails: { at: "consent set", reason: "disk full" } });
    expect(await shadow.setShadowConsent(ACCEPT)).toMatchObject({ ok: false, error: "consent sync failed: disk full" });
  }
  expect(shadow.recorderStatus).toMatchObject({ running: false, downReason: "disabled" });
  expect([shadow.shadowIsOn(), shadow.runtimeChildCount(), vi.getTimerCount()]).toEqual([false, 0, 0]);
  expect(existsSync(shadow.recorderStatus.sessionFile ?? "")).toBe(true);
});

test("a revoke that can't be saved says so, and nothing starts the recorder again; it is saved once that is possible", async () => {
  await recording();
  const settings = join(home, "Corvane Tarnel", "settings.json");
  mkdirSync(`${settings}.tmp`);
  expect(await shadow.setShadowConsent(REVOKE)).toMatchObject({
    ok: false,
    error: expect.stringContaining("use Revoke again"),
  });
  rmdirSync(`${settings}.tmp`);
  vi.advanceTimersByTime(15_000);
  await shadow.startShadowRecorder();
  expect([engineConsents(), shadow.runtimeChildCount()]).toEqual([false, 0]);

  let revoked: Promise<unknown> | undefined;
  whileUnwritable(settings, () => {
    revoked = shadow.setShadowConsent(REVOKE);
  });
  expect(await revoked).toMatchObject({ ok: true });
  expect(shadow.shadowIsOn()).toBe(false);
});

test("a start right after a stop waits for the dying recorder, and a stop ends a start that waits", async () => {
  await recording();
  const first = shadow.recorderStatus.sessionFile;
  vi.advanceTimersByTime(15_000);
  void shadow.stopShadowRecorder();
  await shadow.startShadowRecorder();
  await until(() => shadow.recorderStatus.running && shadow.recorderStatus.sessionFile !== first);
  expect(shadow.runtimeChildCount()).toBe(1);

  await shadow.stopShadowRecorder();
  shadow.runtimeHealthSettled.connect(() => new Promise(() => {}));
  await Promise.all([shadow.startShadowRecorder(), shadow.stopShadowRecorder()]);
  await vi.advanceTimersByTimeAsync(100_000);
  expect([shadow.recorderStatus.downReason, shadow.inflightChildCount(), shadow.runtimeChildCount()]).toEqual([
    "stopped",
    0,
    0,
  ]);
});

test("a recorder that dies comes back ever later, five times an hour", async () => {
  await recording();
  shadow.clearMineTimers();
  for (const delay of [5000, 10_000, 20_000, 40_000, 60_000]) {
    vi.advanceTimersByTime(15_000);
    tellRecorder(home, "shadow", "die");
    await down("restarting");
    expect(shadow.recorderStatus.lastError).toMatch(/^recorder exited \(code 1\) — .*the input hook was lost$/s);
    vi.advanceTimersByTime(delay - 1);
    expect(shadow.recorderStatus.downReason).toBe("restarting");
    vi.advanceTimersByTime(1);
    await until(() => shadow.recorderStatus.running);
  }
  tellRecorder(home, "shadow", "die");
  await down("too_many_restarts");
  vi.advanceTimersByTime(15_000);
  expect((await shadow.setShadowConsent(ACCEPT)).recorder.restartsThisHour).toBe(0);
  await until(() => shadow.recorderStatus.running);
});

test("a recorder that finds no consent stays down until a person consents again", async () => {
  await recording();
  writeJson(join(home, "shadow/consent.json"), { active: false });
  await down("consent_refused");
  vi.advanceTimersByTime(MINUTE);
  await shadow.startShadowRecorder();
  expect([shadow.recorderStatus.downReason, engineConsents()]).toEqual(["consent_refused", false]);
  await recording();
});

test("broken lines are passed over; a silent recorder is ended, but not while the agent works", async () => {
  await recording();
  shadow.clearMineTimers();
  tellRecorder(home, "shadow", "write broken lines");
  await until(() => !existsSync(join(home, "practice-shadow-recorder.json")));
  shadow.beginAgentActivity();
  await until(() => shadow.recorderStatus.suspended);
  tellRecorder(home, "shadow", "hang");
  await until(() => !existsSync(join(home, "practice-shadow-recorder.json")));
  await shadow.getShadowStatus();
  vi.advanceTimersByTime(40 * MINUTE);
  expect(said).not.toContain("no heartbeat");
  shadow.endAgentActivity();
  vi.advanceTimersByTime(MINUTE);
  expect(said).toContain("[shadow-recorder] no heartbeat for 30+ min");
  await down("restarting");
});

test("a rotation is mined once the gate allows; what is asked during a pass gets one more", async () => {
  await recording();
  const first = shadow.recorderStatus.sessionFile;
  tellRecorder(home, "shadow", "rotate");
  await until(() => shadow.recorderStatus.sessionFile !== first);
  await vi.advanceTimersByTimeAsync(15_000);
  expect(shadow.passInFlight()).toBeNull();
  await vi.advanceTimersByTimeAsync(250);
  shadow.requestPromptMine("demo-discard");
  shadow.requestPromptMine("demo-finish");
  await until(() => said.includes("trigger=prompt:session-rotated ok=true mined="));
  await vi.advanceTimersByTimeAsync(15_250);
  await until(() => said.includes("trigger=prompt:demo-finish ok=true"));
  expect(said.match(/shadow-mine/g)).toHaveLength(2);
});

test("a tick mines after activity or four hours, and never once the consent has gone meanwhile", async () => {
  shadow.patchShadowSettings({ enabled: true });
  shadow.recorderStatus.running = true;
  shadow.ensureMineTimers();
  const triggersAfter = async (minutes: number) => {
    said = "";
    await vi.advanceTimersByTimeAsync(minutes * MINUTE);
    await quiet();
    return said.match(/(?<=trigger=)\S+/g) ?? [];
  };
  expect(await triggersAfter(2)).toEqual(["startup"]);
  expect(await triggersAfter(8)).toEqual([]);
  shadow.noteCapturedEvents(3);
  expect(await triggersAfter(10)).toEqual(["tick:activity"]);
  shadow.noteCapturedEvents(3);
  expect(await triggersAfter(230)).toEqual([]);
  expect(await triggersAfter(10)).toEqual(["tick:floor"]);

  shadow.noteCapturedEvents(4);
  shadow.runtimeHealthSettled.connect(async () => {
    shadow.patchShadowSettings({ enabled: false });
    return true;
  });
  expect(await triggersAfter(10)).toEqual([]);
});

test("proposals are read leniently and announced once, and only with consent", async () => {
  const odd = { proposal_id: " b ", status: "new", confidence: 1.7, steps_preview: [" ", ...Array(30).fill("Click")] };
  const others = [{ proposal_id: "a" }, { proposal_id: "c", status: "dismissed" }, { proposal_id: " " }];
  writeJson(join(home, "shadow/proposals.json"), [odd, ...others]);
  const { proposals } = await shadow.listShadowProposals();
  expect(proposals).toHaveLength(3);
  expect(proposals[0]).toMatchObject({ proposal_id: "b", status: "proposed", confidence: 1, task_name: null });
  expect(proposals[0]?.steps_preview).toHaveLength(24);

  await shadow.shadowMineNow();
  expect(notices).toEqual([]);
  shadow.patchShadowSettings({ enabled: true, notifiedProposalIds: ["gone", "a"] });
  await shadow.shadowMineNow();
  await shadow.shadowMineNow();
  expect(notices).toMatchObject([{ pending: 2, fresh: [{ proposal_id: "b" }] }]);
  expect(shadow.shadowSettings().notifiedProposalIds).toEqual(["a", "b"]);

  expect(await shadow.actShadowProposal("--purge", "dismiss")).toMatchObject({ error: expect.stringContaining('"-"') });
  engineWill({ trouble: "ends without a result" });
  expect(await shadow.actShadowProposal("a", "approve")).toEqual({
    ok: false,
    proposal_id: "a",
    error: "shadow CLI 'shadow proposals approve a' printed no JSON result (exit 0)",
  });
});

test("a revoke purges only after the pass in flight, and says so when the purge fails", async () => {
  await recording();
  engineWill({ holdsAt: "shadow mine" });
  const pass = shadow.shadowMineNow();
  const revoked = shadow.setShadowConsent(REVOKE);
  await down("stopped");
  expect([shadow.inflightChildCount(), engineConsents()]).toEqual([1, true]);
  letGo(home);
  expect(await pass).toMatchObject({ ok: true, sessions_mined: 1 });
  expect(await revoked).toMatchObject({ ok: true, purgedSessions: 1 });
  expect(notices).toEqual([]);

  engineWill({ trouble: "ends without a result" });
  expect(await shadow.setShadowConsent(REVOKE)).toMatchObject({
    error: expect.stringMatching(/^revoke\/purge failed: /),
  });
  expect(getSettings().shadowPurgeOwed).toBe(true);
  engineWill({});
  await recording();
  expect(getSettings().shadowPurgeOwed).toBe(false);
});

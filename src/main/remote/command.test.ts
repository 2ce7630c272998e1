import { mkdirSync, writeFileSync } from "node:fs";
import { dirname } from "node:path";
import { setImmediate as nextTurn } from "node:timers/promises";
import { beforeEach, describe, expect, it, vi } from "vitest";
import { testOperator } from "../../../dev/operator/testOperator.ts";
import { PATIENCE_MS } from "../../../test/patience.ts";
import { builtWith } from "../../../test/support/builtWith.ts";
import { whileUnwritable } from "../../../test/support/fileTrouble.ts";
import { freshHome } from "../../../test/support/freshHome.ts";
import { WATCHTOWER_COMMAND_VERBS } from "../../shared/channels/upkeep/watchtower.ts";
import { userDataPath } from "../base/files/folders.ts";
import { getRoomListenerDiagnostics } from "../listener/listening.ts";
import { openSnippetOverlay } from "../overlay/side/snippet.ts";
import { getHudDiagnostics } from "../overlay/trace/hudDiagnostics.ts";
import { checkNow } from "../updates/overTheAir/engineUpdates.ts";
import { checkNowAndMaybeInstall } from "../updates/program/appUpdates.ts";
import { declinedAtOnce } from "../updates/repair/outcome.ts";
import { requestRemoteRepair } from "../updates/runtime/runtimeSelfCheck.ts";
import { tarnelMachineLabel } from "../watchtower/incidents/incident.ts";
import { beginRunJournal } from "../watchtower/journal/runJournal.ts";
import { handleWatchtowerCommand } from "./command.ts";
import { fitReplyResult } from "./verbs/snippet.ts";

vi.mock("../overlay/side/snippet.ts");
vi.mock("../overlay/trace/hudDiagnostics.ts", { spy: true });
vi.mock("../listener/listening.ts", { spy: true });
vi.mock("../updates/overTheAir/engineUpdates.ts", { spy: true });
vi.mock("../updates/program/appUpdates.ts", { spy: true });
vi.mock("../updates/runtime/runtimeSelfCheck.ts", { spy: true });
vi.mock("../webApp/origin.ts", async (original) => ({ ...(await original()), isWebAppUrl: () => true }));
vi.mock("../webApp/windows.ts", async (original) => ({ ...(await original()), liveWindows: () => [webApp] }));

/** What the web app's page was sent, in its order. */
let heard: Record<string, unknown>[] = [];
const no = () => false;
const webApp = {
  isDestroyed: no,
  webContents: {
    isLoadingMainFrame: no,
    isCrashed: no,
    getURL: () => "",
    send: (_: string, sent: never) => heard.push(sent),
  },
};

freshHome();
const opened = testOperator();
const here = { target_machine: ` ${tarnelMachineLabel().toUpperCase()} ` };
const machine_label = tarnelMachineLabel();

const send = (verb: string, args: unknown = null, expiresAt: string | null = null) =>
  handleWatchtowerCommand({ commandId: "c1", verb, args, expiresAt });
const resultOf = async (...command: Parameters<typeof send>) => (await send(...command)).result;

beforeEach(() => {
  heard = [];
  vi.resetAllMocks();
});

it.each<[string, unknown, string]>([
  ["toString", null, "unknown_verb"],
  ["show_snippet", '[{"snippet":"x"}]', "missing_snippet"],
  ["show_snippet", "{not json", "missing_snippet"],
  ["show_snippet", { snippet: "x".repeat(1801) }, "snippet_too_large"],
  ["set_poll_hours", { hours: "0" }, "bad_hours"],
  ["set_poll_hours", { hours: true }, "bad_hours"],
  ["set_engine_warmup", { enabled: "1" }, "bad_enabled"],
  ["teach_invite", { task_id: "../x" }, "missing_task_id"],
  ["teach_invite", { taskId: "x" }, "missing_pms_id"],
  ["repair_runtime", { force: true }, "target_required"],
  ["pull_bundle", { run_id: " " }, "missing_run_id"],
  ["pull_bundle", { runId: "../../logs" }, "bad_run_id"],
  ["pull_bundle", { runId: "never_ran" }, "bundle_not_found"],
  ["run_task", { ...here, adapter_id: "none", task_id: "do-task" }, "unknown_adapter"],
  ["run_task", { ...here, adapter_id: "open-dental", task_id: "do-task" }, "task_unsupported"],
])("%s fails with its code (%#)", async (verb, args, error) => {
  const answer = await send(verb, args);
  expect(answer).toMatchObject({ commandId: "c1", state: "failed", result: { error, machine_label } });
  expect(heard).toEqual([answer]);
});

it("looks at the target before the expiry, and an expiry that is no time never comes", async () => {
  const past = new Date(Date.now() - 1).toISOString();
  expect(await resultOf("ping", { target_machine: "another" }, past)).toMatchObject({ error: "not_target_machine" });
  expect(await resultOf("ping", here, past)).toMatchObject({ error: "expired" });
  expect(await resultOf("ping", here, "soon")).toMatchObject({ pong: true });
});

it("seals no run that goes on, and doesn't call a setting stored that wasn't", async () => {
  expect(await resultOf("pull_bundle", beginRunJournal({ argv: [] }))).toMatchObject({ error: "run_in_flight" });
  whileUnwritable(userDataPath("settings.json"), () => void send("set_engine_warmup", { enabled: false }));
  await vi.waitFor(() => expect(heard[1]).toMatchObject({ result: { error: "persist_failed" } }), PATIENCE_MS);
});

it("stumbles over no argument, whatever its type", async () => {
  const names = "snippet hours enabled task_id pms_id code step detail target force runId main_log params label";
  const sound = { ...here, task_id: "do-task", pms_id: "p", adapter_id: "none", test_patient: "Ann" };
  for (const value of [null, true, -1.5, "", "\n", [[]], { toString: 1, patient: {}, patients: [null], goal: [] }])
    for (const name of names.split(" "))
      for (const verb of WATCHTOWER_COMMAND_VERBS)
        expect((await resultOf(verb, JSON.stringify({ ...sound, [name]: value }))).error).not.toBe("internal");
});

it("says 'acked' first, also of what has ended by then, and nothing more after a failure", async () => {
  vi.mocked(openSnippetOverlay).mockImplementation((snippet, _, handlers) => {
    handlers?.onClose();
    if (snippet === "throws") throw new Error("x".repeat(300));
  });
  const completion = Promise.resolve({ outcome: "declined" as const });
  vi.mocked(requestRemoteRepair).mockResolvedValue({ ...declinedAtOnce("1.0.0"), state: "reinstalling", completion });
  const readRecord = { ...here, adapter_id: "tracker", task_id: "read-record" };
  for (const [verb, args, state, result] of [
    ["show_snippet", { snippet: "x".repeat(1800) }, "done", { shown: true, length: 1800 }],
    ["repair_runtime", here, "failed", { error: "repair_declined", reason: "internal", machine_label }],
    ["run_task", { ...here, adapter_id: "eaglesoft", task_id: "do-task" }, "done", { error: "adapter_threw" }],
    ["run_task", { ...readRecord, attended: "false" }, "done", { detail_code: "needs_attended" }],
  ] as const) {
    heard = [];
    await send(verb, args);
    expect(heard).toMatchObject([{ state: "acked" }]);
    await vi.waitFor(
      () => expect(heard).toMatchObject([{ state: "acked" }, { commandId: "c1", state, result }]),
      PATIENCE_MS,
    );
  }
  heard = [];
  await send("show_snippet", { snippet: "throws" });
  await nextTurn();
  expect(heard).toMatchObject([{ result: { error: "internal", detail: "x".repeat(200) } }]);
});

it("cuts the middle out of a long reply, and more of one that is long as JSON", () => {
  expect(fitReplyResult(3, " a\r\nb ")).toMatchObject({ reply: "a\nb", reply_chars: 3, reply_truncated: false });
  const reply = expect.stringMatching(/^a{1000}\n… \[output truncated.*\nb{2600}$/);
  const long = fitReplyResult(3, "a".repeat(5000) + "b".repeat(5000));
  expect(long).toEqual({ shown: true, length: 3, reply, reply_chars: 10_000, reply_truncated: true });
  expect(fitReplyResult(3, "\u0001".repeat(5000)).reply).toMatch(/^\p{Cc}{400}\n….*\n$/u);
});

it("pings without a reader that throws, and gives up detail until the result fits", async () => {
  const hud = getHudDiagnostics();
  const pingWith = (roomChars: number) => {
    const fallbacks = { ["a".repeat(2000)]: 2, b: 3, c: Number.NaN };
    vi.mocked(getHudDiagnostics).mockReturnValue({ ...hud, live: { ...hud.live, fallbacks } });
    vi.mocked(getRoomListenerDiagnostics).mockReturnValue({ note: "x".repeat(roomChars) } as never);
    return resultOf("ping");
  };
  vi.mocked(getRoomListenerDiagnostics).mockImplementation(() => {
    throw new Error("broken");
  });
  const whole = await resultOf("ping");
  expect(Object.keys(whole).join()).toBe("pong,tarnel_version,ts,room_listener,hud,app_update,machine_label");
  expect(whole).toMatchObject({ room_listener: null, hud });
  expect(await pingWith(2000)).toMatchObject({ hud: { live: { fallbacks_total: 5 } } });
  const justFits = 4000 - JSON.stringify(whole).length + 100;
  expect(await pingWith(justFits)).toMatchObject({
    hud: null,
    hud_dropped: true,
    room_listener: { note: expect.any(String) },
  });
  expect(await pingWith(4000)).toMatchObject({ hud_dropped: true, room_listener_dropped: true, app_update: {} });
});

it("fails an update only when every lane that ran has failed", async () => {
  vi.mocked(checkNowAndMaybeInstall).mockResolvedValue("check failed: 404");
  vi.mocked(checkNow).mockResolvedValue({ status: "up-to-date", version: "0.4.0" });
  expect(await send("update_now", { target: 5 })).toMatchObject({ state: "done", result: { cua: "up-to-date 0.4.0" } });
  expect(await send("update_now", { target: "app" })).toMatchObject({ state: "failed" });
  vi.mocked(checkNowAndMaybeInstall).mockRejectedValue(new Error("gone"));
  vi.mocked(checkNow).mockResolvedValue({ status: "error", reason: "no feed" });
  const result = { target: "both", app: "error: gone", cua: "error: no feed", machine_label };
  expect(await send("update_now")).toEqual({ commandId: "c1", state: "failed", result });
});

it("invites to teach with what it can use of the failure", async () => {
  const args = { task_id: " write-note ", pmsId: "tracker", code: "new", step: 0, detail: "a\n b" };
  await handleWatchtowerCommand({ commandId: "c".repeat(128), verb: "teach_invite", args, expiresAt: null });
  const failure = { code: "unknown", step: null, detail: "a b" };
  expect(heard[0]).toMatchObject({ taskId: "write-note", errorCode: "escalation", teachInvite: true, failure });
  expect(heard[0]?.runId).toHaveLength(128);
  await send("teach_invite", { ...args, code: "skill_absent", step: " 7 " });
  expect(heard[2]).toMatchObject({ runId: "teach_invite_c1", errorCode: "skill_absent", failure: { step: 7 } });
});

describe("collect_journal", () => {
  const ago = (hours: number) => new Date(Date.now() - hours * 3_600_000).toISOString();
  const row = (hours: number) => JSON.stringify({ kind: "rün", ts: ago(hours) });
  const put = (name: string, ...lines: string[]) => {
    mkdirSync(dirname(userDataPath(name)), { recursive: true });
    writeFileSync(userDataPath(name), lines.join("\n"));
  };
  const collect = async (args: object) => {
    heard = [];
    const result = await resultOf("collect_journal", args);
    return { result, files: opened(Buffer.from(String(heard[0]?.dataB64), "base64")) };
  };

  it("keeps the last hours of both generations; a torn line costs that line alone", async () => {
    const [many, newest] = [Array.from({ length: 5000 }, () => row(71)), row(0.5)];
    put("watchtower/journal-index.1.jsonl", row(721), row(73), ...many, '{"kind":"run","ts":"20');
    put("watchtower/journal-index.jsonl", ` ${newest}\r`, "null", '{"ts":5}', '{"ts":"soon"}', "");
    const { result, files } = await collect({ hours: "0", main_log: "true" });
    expect(result).toMatchObject({ hours: 72, rows: 5001, chunks: 1, file_name: heard[0]?.fileName });
    expect(files).toEqual({ "journal-index.jsonl": `${[...many, newest].join("\n")}\n` });
    expect((await collect({ hours: 1000 })).result).toMatchObject({ hours: 720, rows: 5002 });
    expect((await collect({ hours: 0.1 })).result).toMatchObject({ hours: 1, rows: 1 });
  });

  it("adds the main log when asked, a line without a time going with the one before", async () => {
    const kept = [`${ago(167)} [session] kept`, "  at step 1", "goes on"];
    put("logs/main.log.1", "no time", `${ago(169)} [session] old`, "old too", ...kept.slice(0, 2));
    put("logs/main.log", "goes on\r", "", "");
    const { result, files } = await collect({ hours: 1000, main_log: true });
    expect(files).toEqual({ "journal-index.jsonl": "", "main.log": `${kept.join("\n")}\n` });
    expect(result).toMatchObject({ rows: 0, main_log_rows: 3 });
  });

  it("sends nothing without the operator's key", async () => {
    builtWith({ watchtowerPublicKey: "" });
    await send("collect_journal");
    expect(heard).toMatchObject([{ result: { error: "seal_unavailable" } }]);
  });
});

import { spawn } from "node:child_process";
import { once } from "node:events";
import { existsSync, mkdirSync, readFileSync, rmdirSync, rmSync, writeFileSync } from "node:fs";
import { text as textOf } from "node:stream/consumers";
import { beforeEach, describe, expect, it, vi } from "vitest";
import { PATIENCE_MS } from "../../../test/patience.ts";
import { whileUnreadable, whileUnwritable } from "../../../test/support/fileTrouble.ts";
import { freshHome } from "../../../test/support/freshHome.ts";
import type { AgentPreference } from "../../shared/channels/clinic/preferences.ts";
import { getSettings, saveSettings } from "../base/settings.ts";
import { purgeIfClinicChanged, removeOthersRules, rewindPrefPullCursor } from "./clinic.ts";
import { preferencesPath, readEnvelope } from "./envelope.ts";
import { adoptClinic, purgeAtUserSwitch, saveFromWebApp, updateFromWebApp } from "./fromWebApp.ts";
import { adjustmentsPath, noteChecked, readEntry } from "./ledgers/adjustments.ts";
import { appliedPath, bumpApplied } from "./ledgers/applied.ts";
import { followCorrection } from "./standDown.ts";
import { deletePref, listPrefs, type NewPref, savePref, updatePref } from "./store.ts";
import { markSynced, mergeRemote } from "./sync.ts";
import { armTrialCompose, consumeArmedTrialFor, consumeTrialCompose } from "./trials.ts";

vi.mock("node:fs", { spy: true });
const realFs = await vi.importActual<typeof import("node:fs")>("node:fs");

const inHome = freshHome();
const rewound = vi.fn();
rewindPrefPullCursor.connect(rewound);
beforeEach(() => void rewound.mockReset());

const clinicId = "maple-street";
const scope = { pmsId: "opendental", taskId: "read_record" };
const rule: NewPref = { clinicId, ...scope, text: "Alerts first", source: "typed" };
const refused = (reason: string) => ({ ok: false, reason });
const texts = () => readEnvelope().preferences.map(({ text }) => text);

function saved(fields: Partial<NewPref> = {}): AgentPreference {
  const result = savePref({ ...rule, ...fields });
  if (!result.ok) throw new Error(result.reason);
  return result.pref;
}

function row(n: number, fields: object = {}, prefix = "ap_maple-st_") {
  const pref_id = prefix + String(n).padStart(24, "0");
  return { pref_id, scope: { pms_id: "opendental", task_id: "read_record" }, text: `Row ${n}`, ...fields };
}

/** As Windows has it while another program has the rules open: they can be read, but neither replaced nor deleted. */
function whileHeldOpen(meanwhile: () => void): void {
  vi.mocked(rmSync).mockImplementation((path, options) => {
    if (path === preferencesPath()) throw new Error("EBUSY");
    realFs.rmSync(path, options);
  });
  whileUnwritable(preferencesPath(), meanwhile);
  vi.mocked(rmSync).mockReset();
}

it("writes a rule as the engine reads it, and keeps it as a tombstone when it is deleted", () => {
  const pref = saved({ clinicId: " maple-street ", userId: "ann" });
  expect(pref.pref_id).toMatch(/^ap_maple-st_[0-9a-f]{24}$/);
  const envelope = {
    schema: "agent-preferences/v1",
    clinic_id: clinicId,
    preferences: [pref],
    dirty: [pref.pref_id],
    synced_at: null,
  };
  expect(readFileSync(inHome("agent-preferences.json"), "utf8")).toBe(JSON.stringify(envelope, null, 2));

  const which = { clinicId, prefId: pref.pref_id };
  expect(updatePref({ ...which, text: " Alerts   first" })).toEqual(refused("no_change"));
  expect(updatePref({ ...which, text: "Call 5145550199" })).toEqual(refused("looks_like_phi"));
  expect(updatePref({ ...which, text: "Meds first" })).toMatchObject({ pref: { rev: 2, updated_by: "ann" } });
  for (const _ of [1, 2]) expect(deletePref(which)).toMatchObject({ pref: { rev: 3, status: "deleted" } });
  expect(updatePref({ ...which, status: "active" })).toEqual(refused("deleted"));
  expect(readEnvelope().dirty).toEqual([pref.pref_id]);
});

it("lets no clinic change another's rule, also where their ids begin alike", () => {
  const { pref_id: prefId } = saved();
  for (const other of ["harbour", "maple-stream"])
    expect(deletePref({ clinicId: other, prefId })).toEqual(refused("wrong_clinic"));
  expect(deletePref({ clinicId: " ", prefId })).toEqual(refused("no_clinic"));
  expect(deletePref({ clinicId, prefId: row(1).pref_id })).toEqual(refused("not_found"));
  expect(savePref({ ...rule, taskId: "Read record" })).toEqual(refused("invalid_scope"));
  expect(listPrefs()).toMatchObject([{ status: "active" }]);
});

it("counts trials against a save but not against switching on, and tombstones against the clinic's 200", () => {
  const statuses = ["disabled", "disabled", "trial", "active", "active", "active", "active", "active"];
  mergeRemote(
    statuses.map((status, n) => row(n, { status })),
    clinicId,
  );
  expect(savePref(rule)).toEqual(refused("scope_full"));
  expect(savePref({ ...rule, pmsId: "dentrix" }).ok).toBe(true);
  expect(updatePref({ clinicId, prefId: row(0).pref_id, status: "active" }).ok).toBe(true);
  expect(updatePref({ clinicId, prefId: row(1).pref_id, status: "active" })).toEqual(refused("scope_full"));
  mergeRemote(
    Array.from({ length: 191 }, (_, n) => row(n + 10, { status: "deleted" })),
    clinicId,
  );
  expect(savePref({ ...rule, pmsId: "eaglesoft" })).toEqual(refused("store_full"));
});

it("has a pick take the place of earlier ones of its field, but of none that somebody has changed since", () => {
  const picked = { source: "pick", fieldKey: "note_type" } as const;
  const pick = (text: string, fields?: Partial<NewPref>) => saved({ text, ...picked, ...fields });
  const kept = () => readEnvelope().preferences.flatMap(({ status, text }) => (status === "deleted" ? [] : text));
  pick("Other job", { taskId: "write_note" });
  pick("Other field", { fieldKey: "provider" });
  for (const text of ["Typed", "Typed too"]) pick(text, { source: "typed" });
  updatePref({ clinicId, prefId: pick("Misc").pref_id, text: "Reworded" });
  const others = ["Other job", "Other field", "Typed", "Typed too", "Reworded"];

  const recall = pick("Recall");
  pick("Exam", { status: "trial" });
  const { pref_id: prefId } = pick("Insurance", { status: "trial" });
  expect(kept(), "until the correction is approved").toEqual([...others, "Recall", "Insurance"]);
  updatePref({ clinicId, prefId, status: "active" });
  expect(kept()).toEqual([...others, "Insurance"]);
  expect(mergeRemote([recall], clinicId).dirty, "which the server has yet to hear").toContain(recall.pref_id);
  expect(kept().sort()).toEqual([...others, "Insurance"].sort());

  pick("Never tried", { status: "trial" });
  pick("Financial");
  expect(savePref(rule), "a full scope").toEqual(refused("scope_full"));
  whileUnwritable(preferencesPath(), () => expect(savePref({ ...rule, ...picked }).ok).toBe(false));
  expect(kept()).toContain("Financial");
  pick("Recall");
  expect(kept()).not.toContain("Financial");
});

it("merges by the last writer, and clears only what the server has at its latest revision", () => {
  const [same, newer, older, higher, lacking] = ["same", "newer", "older", "higher", "lacking"].map((text) =>
    saved({ text }),
  );
  const rows = [
    { ...same, text: "theirs" },
    { ...newer, text: "newer there", updated_at: "2999-01-01T00:00:00Z" },
    { ...older, text: "theirs", rev: 9, updated_at: "never" },
    { ...higher, text: "higher there", rev: "2" },
    row(1, { status: "paused" }),
    ...[row(2, {}, "ap_harbour_"), row(3, { schema: "other" }), null, 7, []],
  ];
  const dirty = [older?.pref_id ?? "", lacking?.pref_id ?? ""];
  expect(mergeRemote(rows, null)).toEqual({ ok: true, count: 6, dirty: dirty.toSorted(), rejected: 5 });
  expect(texts().sort()).toEqual(["Row 1", "higher there", "lacking", "newer there", "older", "same"]);
  expect(listPrefs()[0]).toMatchObject({ text: "Row 1", status: "disabled", rev: 0 });
  expect([0, 1, 1].map((rev) => markSynced(dirty[0] ?? "", rev).cleared)).toEqual([false, true, false]);
  expect(readEnvelope().dirty).toEqual([dirty[1]]);
});

it("keeps a rule off that staff switched off, though a workstation with a fast clock had written it", () => {
  const theirs = [row(1, { rev: 3, updated_at: "2999-01-01T00:00:00.000Z" })];
  mergeRemote(theirs, clinicId);
  const prefId = row(1).pref_id;
  expect(updatePref({ clinicId, prefId, status: "disabled" })).toMatchObject({ ok: true });
  expect(mergeRemote(theirs, clinicId).dirty).toEqual([prefId]);
  expect(listPrefs()).toMatchObject([{ status: "disabled", updated_at: "2999-01-01T00:00:00.001Z" }]);
});

it("stands a rule down everywhere, but undoes nothing that was said meanwhile at another workstation", () => {
  const said = row(1, { rev: 1, updated_at: "2026-03-02T09:00:00.000Z" });
  mergeRemote([said], clinicId);
  noteChecked(said.pref_id);
  for (const _ of [1, 2]) followCorrection(said.pref_id, false);
  expect(mergeRemote([said], clinicId).dirty).toEqual([said.pref_id]);
  expect(listPrefs()).toMatchObject([{ status: "disabled", rev: 2 }]);
  mergeRemote([{ ...said, text: "Put right", rev: 2, updated_at: "2026-03-02T09:05:00.000Z" }], clinicId);
  expect(listPrefs()).toMatchObject([{ text: "Put right", status: "active" }]);
});

describe("a change of clinic", () => {
  const scopes = { "opendental:sync-calendar": "Only Dr. Gagnon's" };

  beforeEach(() => {
    bumpApplied([saved().pref_id]);
    saveSettings({ taskScopes: scopes });
    rewound.mockClear();
  });

  it.each<[string, () => unknown, left: string[]]>([
    ["adopted", () => purgeIfClinicChanged("harbour"), []],
    ["by a save", () => saved({ clinicId: "harbour", text: "Ours" }), ["Ours"]],
    ["by a merge", () => mergeRemote([row(1, {}, "ap_harbour_")], "harbour"), ["Row 1"]],
  ])("%s takes the rules and their counts, and rewinds the pull", (_, change, left) => {
    for (const same of [clinicId, null])
      expect(purgeIfClinicChanged(same)).toEqual({ changed: false, removed: 0, clinicId });
    expect([rewound.mock.calls, getSettings().taskScopes]).toEqual([[], scopes]);
    change();
    expect([readEnvelope().clinic_id, texts(), existsSync(appliedPath())]).toEqual(["harbour", left, false]);
    expect(getSettings().taskScopes).toBeUndefined();
    expect(rewound).toHaveBeenCalledOnce();
  });

  it("takes the remembered answers, too, when the file no longer says whose they were", () => {
    writeFileSync(preferencesPath(), "{");
    adoptClinic("harbour");
    expect(getSettings().taskScopes).toBeUndefined();
  });

  it("deletes the file where it can't be emptied", () => {
    whileUnwritable(preferencesPath(), () => {
      expect(adoptClinic("harbour")).toEqual({ ok: true, changed: true, removed: 1 });
      expect(existsSync(preferencesPath())).toBe(false);
    });
  });

  it("that can't be written is no success, and is tried again", () => {
    whileHeldOpen(() => {
      expect(adoptClinic("harbour")).toEqual({ ok: false, changed: false, removed: 0 });
      expect([existsSync(appliedPath()), rewound.mock.calls.length]).toEqual([false, 1]);
      expect([purgeAtUserSwitch(clinicId), listPrefs()]).toMatchObject([true, [{ text: "Alerts first" }]]);
    });
    expect(adoptClinic("harbour")).toEqual({ ok: true, changed: true, removed: 1 });
  });

  it.each<[string, typeof whileHeldOpen, () => unknown]>([
    ["adopted while somebody holds the file open", whileHeldOpen, () => adoptClinic("harbour")],
    [
      "adopted while it can't be read",
      (then) => whileUnreadable(preferencesPath(), then),
      () => adoptClinic("harbour"),
    ],
    ["by a save", whileHeldOpen, () => savePref({ ...rule, clinicId: "harbour" })],
  ])("%s lists no rule until the other clinic's are gone", (_, whileInTrouble, change) => {
    whileInTrouble(() => {
      change();
      expect([listPrefs(), removeOthersRules(), purgeAtUserSwitch(null)]).toEqual([[], false, false]);
    });
    expect([listPrefs(), readEnvelope().clinic_id, texts()]).toEqual([[], "harbour", []]);
  });

  it.each([
    ["harbour", []],
    [clinicId, ["Alerts first"]],
  ])("is still owed after a restart, when the last to be adopted was %s", async (latest, left) => {
    whileHeldOpen(() => {
      adoptClinic("harbour");
      adoptClinic(latest);
    });
    vi.resetModules();
    const restarted = await import("./clinic.ts");
    expect([restarted.removeOthersRules(), readEnvelope().clinic_id, texts()]).toEqual([true, latest, left]);
    expect(getSettings().awaitedClinic).toBeUndefined();
  });

  it("keeps no run waiting where there are no rules to remove", () => {
    purgeIfClinicChanged("harbour");
    whileHeldOpen(() => expect([adoptClinic("elm").ok, removeOthersRules()]).toEqual([false, true]));
  });

  it.each<[string, () => unknown]>([
    ["save", () => saved({ clinicId: "harbour", text: "Row 1" })],
    ["merge", () => mergeRemote([row(1, {}, "ap_harbour_")], "harbour")],
  ])("hands no rule on when the purge fails and the %s after it doesn't", (_, change) => {
    const draft = `${preferencesPath()}.tmp`;
    mkdirSync(draft);
    rewound.mockImplementation(() => rmdirSync(draft));
    change();
    expect([readEnvelope().clinic_id, texts()]).toEqual(["harbour", ["Row 1"]]);
  });
});

describe("trouble with the file", () => {
  it("loses no rule while it can't be read", () => {
    const which = { clinicId, prefId: saved().pref_id };
    bumpApplied([which.prefId]);
    rewound.mockClear();
    whileUnreadable(preferencesPath(), () => {
      expect(listPrefs()).toEqual([]);
      const changes = [savePref(rule), updatePref({ ...which, text: "x" }), deletePref(which)];
      for (const answer of changes) expect(answer).toEqual(refused("write_failed"));
      for (const { ok } of [mergeRemote([], clinicId), markSynced(which.prefId, 1), adoptClinic("harbour")])
        expect(ok).toBe(false);
    });
    expect([texts(), existsSync(appliedPath()), rewound.mock.calls]).toEqual([["Alerts first"], true, []]);
  });

  it.each([
    ["read", whileUnreadable],
    ["written", whileUnwritable],
  ])("stands a correction down at the next run when it couldn't be %s at this one", (_, whileInTrouble) => {
    const prefId = saved().pref_id;
    const standing = () => [listPrefs()[0]?.status, readEntry(prefId).state];
    noteChecked(prefId);
    followCorrection(prefId, false);
    whileInTrouble(preferencesPath(), () => followCorrection(prefId, false));
    expect(standing()).toEqual(["active", "checked"]);
    followCorrection(prefId, false);
    expect(standing()).toEqual(["disabled", "auto-reverted"]);
  });

  it.each(['{"schema": "agent-pre', "[]", '{"schema": "agent-preferences/v2"}'])("keeps a copy of %s", (damaged) => {
    writeFileSync(preferencesPath(), damaged);
    saved();
    expect([texts(), readFileSync(`${preferencesPath()}.damaged`, "utf8")]).toEqual([["Alerts first"], damaged]);
  });

  it("reads the rules that stand between things that are none", () => {
    const preferences = [null, 7, [], row(1, { rev: { valueOf: 0, toString: 0 } })];
    writeFileSync(
      preferencesPath(),
      JSON.stringify({ schema: "agent-preferences/v1", clinic_id: clinicId, preferences }),
    );
    saved();
    expect(texts()).toEqual(["Row 1", "Alerts first"]);
  });

  it("refuses a save where the home can't be written", () => {
    writeFileSync(inHome("file"), "");
    vi.stubEnv("CORVANE_CUA_HOME", inHome("file", "home"));
    expect(savePref(rule)).toEqual(refused("write_failed"));
  });

  it("never shows half a file to a process that reads during many saves", async () => {
    const prefId = saved().pref_id;
    const readOn = `
      const seen = new Set();
      console.error("reading");
      while (!seen.has("Last")) seen.add(JSON.parse(fs.readFileSync(process.argv[1], "utf8")).preferences[0].text);
      console.log(seen.size);`;
    const reader = spawn(process.execPath, ["-e", readOn, preferencesPath()], { timeout: PATIENCE_MS });
    const versionsSeen = textOf(reader.stdout);
    await once(reader.stderr, "data");
    for (let n = 0; n < 300; n += 1) updatePref({ clinicId, prefId, text: `Version ${n}` });
    updatePref({ clinicId, prefId, text: "Last" });
    expect(Number(await versionsSeen)).toBeGreaterThan(0);
  });
});

describe("a correction from the composer", () => {
  it("is on trial also when its first text was refused, and one run takes its check", () => {
    armTrialCompose(scope);
    expect(saveFromWebApp({ ...rule, pmsId: "dentrix" })).toMatchObject({ pref: { status: "active" } });
    expect(saveFromWebApp({ ...rule, text: "x".repeat(161) })).toEqual(refused("too_long"));
    saveFromWebApp(rule);
    saveFromWebApp(rule);
    const [, trial, plain] = readEnvelope().preferences;
    const prefId = trial?.pref_id ?? "";
    expect([trial?.status, plain?.status, readEntry(prefId).state]).toEqual(["trial", "active", "unchecked"]);
    expect(updateFromWebApp({ clinicId, prefId, status: "active" })).toEqual(refused("needs_check"));
    expect(consumeArmedTrialFor("read_record", "dentrix")).toBeNull();
    expect(consumeArmedTrialFor("write_note", "opendental")).toBeNull();
    whileUnreadable(adjustmentsPath(), () => expect(consumeArmedTrialFor("read_record", "opendental")).toBeNull());
    expect([1, 2].map(() => consumeArmedTrialFor("read_record", "opendental"))).toEqual([prefId, null]);
  });

  it.each([
    [900_000, true],
    [900_001, false],
  ])("%i ms later: %s", (now, holds) => {
    armTrialCompose({ ...scope, atMs: 0 });
    expect(consumeTrialCompose("opendental", "read_record", now)).toBe(holds);
  });
});

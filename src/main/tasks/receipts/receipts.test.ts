import { execFileSync } from "node:child_process";
import { readdirSync, readFileSync, writeFileSync } from "node:fs";
import { expect, it } from "vitest";
import { freshHome } from "../../../../test/support/freshHome.ts";
import { ingestCuaReceipt } from "./ingest.ts";
import { ReceiptStore } from "./ReceiptStore.ts";

const inHome = freshHome();

it("keeps of what the engine saw only its length, unless it is asked for more", () => {
  const raw = {
    steps: [
      { step_intent: "Type", outcome: "pass", observed: { before: "", after: "Marie Tremblay" } },
      null,
      { observed: "abc" },
    ],
  };
  const rest = { action: "", contract_kind: "" };
  expect(ingestCuaReceipt(raw).steps).toEqual([
    {
      ...rest,
      intent: "Type",
      contract_outcome: "pass",
      observed_meta: { before_bucket: "0", after_bucket: "9-32", changed: true },
    },
    { ...rest, intent: "", contract_outcome: "unobservable", observed_meta: { after_bucket: "1-8" } },
  ]);
  expect(ingestCuaReceipt(raw, { hmacKey: "k", redact: false }).steps[0]?.observed_after).toMatch(
    /^hmac:[0-9a-f]{16}$/,
  );
  expect(ingestCuaReceipt(raw, { redact: false, maxObservedLen: 5 }).steps[0]?.observed_after).toBe("Marie…");
});

it("reads a time in each of the engine's forms, and takes its own for any other", () => {
  const read = (started_at: unknown) => {
    const receipt = ingestCuaReceipt({ started_at });
    return [receipt.started_at, receipt.meta?.started_at_source];
  };
  const at = "2026-01-01T00:00:00.000Z";
  expect([1767225600, " 1767225600000 ", "2026-01-01T01:00:00+01:00"].map(read)).toEqual([
    [at, "epoch"],
    [at, "epoch"],
    [at, undefined],
  ]);
  for (const none of [0, "0", 946684799, 1e15, "", "soon", null, []]) expect(read(none)[1]).toBe("tarnel_fallback");
});

it("keeps what is sound of everything else", () => {
  const failure = { code: "timeout", step: 2, detail: "" };
  const receipt = ingestCuaReceipt({
    steps: Array(600).fill([]),
    escalated: true,
    failure,
    screenshots: ["C:a.png", "\\\\host\\a", "/a", "a/../b", 7, "", ...Array(60).fill("run/a.png")],
    ledger: { changes_verified: 3, parked: -1, side_effects: 100_001, assumptions: 2.5, fell_short: "yes" },
    skill_task_signature: "Dentrix::write_note",
  });
  expect(receipt).toMatchObject({
    terminal_outcome: "escalated",
    failure,
    meta: { steps_truncated: true },
    skill_task_signature: null,
  });
  expect([receipt.steps.length, receipt.screenshots, receipt.ledger]).toEqual([
    500,
    Array(50).fill("run/a.png"),
    { changes_verified: 3 },
  ]);
  expect(ingestCuaReceipt({ terminal_outcome: "success", failure })).not.toHaveProperty("failure");
  for (const none of [null, 7, []])
    expect(ingestCuaReceipt(none)).toMatchObject({ terminal_outcome: "unknown", steps: [] });
});

it("lists the newest first, past files that are no receipts, and stays inside its folder", async () => {
  const store = new ReceiptStore(inHome("receipts"));
  expect(await store.list()).toEqual([]);
  const older = ingestCuaReceipt({ task_id: "a", finished_at: "2026-01-01" });
  const newer = ingestCuaReceipt({ task_id: "b", finished_at: "2026-02-01", escalated: true });
  for (const receipt of [older, newer]) await store.save(receipt);
  await expect(store.save({ ...older, screenshots: ["C:\\a.png"] })).rejects.toThrow("illegal screenshot path");
  await expect(store.save({ ...older, id: "../out" })).rejects.toThrow("illegal id");
  expect(readdirSync(inHome())).toEqual(["receipts"]);
  expect(readFileSync(inHome("receipts", `${older.id}.json`), "utf8")).toBe(JSON.stringify(older, null, 2));

  const others = {
    "a.json": "null",
    "b.json": "7",
    "c.json": "[]",
    "d.json": "{",
    "e.json.tmp": "{}",
    "f.json": '{"finished_at": 1}',
  };
  for (const [name, text] of Object.entries(others)) writeFileSync(inHome("receipts", name), text);
  expect((await store.listSummaries()).map(({ taskId }) => taskId)).toEqual(["b", "a", ""]);
  expect([await store.list({ escalated: false, pms_id: "" }), await store.list({ task_id: "b" })]).toEqual([
    [older],
    [newer],
  ]);
  expect(await Promise.all([older.id, `../receipts/${older.id}`, "d"].map((id) => store.get(id)))).toEqual([
    older,
    null,
    null,
  ]);
});

it("lists them all in a process that may open only 256 files, also many times at once", () => {
  for (let n = 0; n < 600; n += 1) writeFileSync(inHome(`${n}.json`), "{}");
  const listAll = `
    const { ReceiptStore } = await import("${new URL("./ReceiptStore.ts", import.meta.url)}");
    const lists = await Promise.all(Array.from({ length: 20 }, () => new ReceiptStore(process.env.LOCALAPPDATA).list()));
    process.stdout.write(String(lists.flat().length));`;
  const said = execFileSync("sh", [
    "-c",
    'ulimit -n 256 && exec "$0" --input-type=module -e "$1"',
    process.execPath,
    listAll,
  ]);
  expect(String(said)).toBe("12000");
});

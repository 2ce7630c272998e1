import { mkdtempSync, writeFileSync } from "node:fs";
import { readdir, readFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, test } from "vitest";
import { atMostTimes, inTurns, timed } from "../../../../test/cost/limits.ts";
import { ingestCuaReceipt } from "./ingest.ts";
import { ReceiptStore } from "./ReceiptStore.ts";

const RECEIPTS = 10_000;
/** All at once would be more files than most processes may open. */
const BARE_BATCH = 200;

async function readBare(folder: string): Promise<unknown[]> {
  const names = await readdir(folder);
  const all: unknown[] = [];
  for (let at = 0; at < names.length; at += BARE_BATCH) {
    const read = async (name: string) => JSON.parse(await readFile(join(folder, name), "utf8"));
    all.push(...(await Promise.all(names.slice(at, at + BARE_BATCH).map(read))));
  }
  return all;
}

test("listing 10,000 receipts costs at most 1.5 times a bare read", async () => {
  const folder = mkdtempSync(join(tmpdir(), "receipts-"));
  const steps = Array(8).fill({ step_intent: "Open the chart", action: "click", outcome: "pass", observed: "Chart" });
  for (let n = 0; n < RECEIPTS; n += 1) {
    const receipt = ingestCuaReceipt({ steps, finished_at: 1_767_225_600 + n, lane: { mode: "replay" } });
    writeFileSync(join(folder, `${receipt.id}.json`), JSON.stringify(receipt, null, 2));
  }
  const list = async () => expect(await new ReceiptStore(folder).listSummaries()).toHaveLength(RECEIPTS);
  const read = async () => expect(await readBare(folder)).toHaveLength(RECEIPTS);
  atMostTimes("listing receipts / bare read", await inTurns(7, timed(list), timed(read)), "ms", 1.5);
}, 180_000);

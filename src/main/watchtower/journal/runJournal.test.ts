import { existsSync, mkdtempSync, readFileSync, statSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, test } from "vitest";
import { WIRE_RUN_ID_RE } from "../runIds.ts";
import { appendJournalIndexRow } from "./journalIndex.ts";
import { beginRunJournal, isRunActive, STDERR_JOURNAL_CAP_BYTES } from "./runJournal.ts";
import { sanitizeArgv } from "./sanitizeArgv.ts";

function place() {
  const folder = mkdtempSync(join(tmpdir(), "journal-"));
  const indexPath = join(folder, "journal-index.jsonl");
  const stagingRoot = join(folder, "staging");
  const rows = () =>
    readFileSync(indexPath, "utf8")
      .trimEnd()
      .split("\n")
      .map((line) => JSON.parse(line));
  return { folder, indexPath, stagingRoot, rows };
}

const meta = {
  adapter: "open-dental-cua",
  task: "read-chart",
  pmsId: "opendental",
  lane: "cli",
  argv: ["--token", "x"],
};
const ended = { exitCode: 1, signal: null, errorCode: "focus_lost" };

test("a flooded standard error is kept up to its cap, and the record says that it was cut", () => {
  const { indexPath, stagingRoot, rows } = place();
  const journal = beginRunJournal(meta, { indexPath, stagingRoot });
  expect(journal.runId).toMatch(WIRE_RUN_ID_RE);
  expect(isRunActive(journal.runId)).toBe(true);
  expect(statSync(journal.stageDir ?? "").mode & 0o777).toBe(0o700);

  journal.appendStderr("first line\n");
  journal.appendStderr("é".repeat(STDERR_JOURNAL_CAP_BYTES));
  journal.appendStderr("too late\n");
  journal.finish(ended);
  journal.finish(ended);

  const stderr = readFileSync(join(journal.stageDir ?? "", "stderr.log"));
  const record = JSON.parse(readFileSync(join(journal.stageDir ?? "", "journal.json"), "utf8"));
  const marker = "\n[watchtower] stderr truncated at cap\n";
  expect(stderr.length).toBe(STDERR_JOURNAL_CAP_BYTES + marker.length);
  expect(stderr.toString().endsWith(marker)).toBe(true);
  expect(record).toMatchObject({
    runId: journal.runId,
    argv: ["--token", "[redacted]"],
    stderrBytes: STDERR_JOURNAL_CAP_BYTES,
    stderrTruncated: true,
    timedOut: false,
    spawnError: null,
  });
  expect(rows()).toMatchObject([{ kind: "run", runId: journal.runId, errorCode: "focus_lost", staged: true }]);
  expect(isRunActive(journal.runId)).toBe(false);
});

test("a run that may not be recorded leaves its row alone", () => {
  const { indexPath, stagingRoot, rows } = place();
  const unwanted = beginRunJournal(meta, { indexPath, stagingRoot, noStaging: true });
  writeFileSync(join(stagingRoot, "..", "file"), "");
  const impossible = beginRunJournal(meta, { indexPath, stagingRoot: join(stagingRoot, "..", "file") });
  for (const journal of [unwanted, impossible]) {
    expect(journal.stageDir).toBeNull();
    journal.appendStderr("not kept");
    journal.finish({ exitCode: null, signal: "SIGKILL", timedOut: true });
  }
  expect(existsSync(stagingRoot)).toBe(false);
  expect(rows()).toMatchObject([
    { staged: false, signal: "SIGKILL", timedOut: true, errorCode: null },
    { staged: false },
  ]);
});

test("a row that a power cut has torn costs itself alone", () => {
  const { indexPath } = place();
  writeFileSync(indexPath, '{"kind":"run","runId":"ru');
  const row = { kind: "incident", ts: "2026-12-01T08:00:00.000Z" };
  for (let written = 0; written < 2; written += 1) appendJournalIndexRow(row, { indexPath });
  const whole = JSON.stringify(row);
  expect(readFileSync(indexPath, "utf8")).toBe(`{"kind":"run","runId":"ru\n${whole}\n${whole}\n`);
});

test("a full index makes room before the next row", () => {
  const { folder, indexPath } = place();
  const row = { kind: "decision", ts: "2026-12-01T08:00:00.000Z" };
  const length = JSON.stringify(row).length + 1;
  for (let written = 0; written < 5; written += 1) appendJournalIndexRow(row, { indexPath, maxBytes: 2 * length });
  expect(statSync(indexPath).size).toBe(length);
  expect(statSync(join(folder, "journal-index.1.jsonl")).size).toBe(2 * length);
});

test.each([
  [
    ["run", "--api-key=k=1", "--pms", "x"],
    ["run", "--api-key=[redacted]", "--pms", "x"],
  ],
  [
    ["--password", "--verbose", "--author", "me"],
    ["--password", "[redacted]", "--author", "[redacted]"],
  ],
  [
    ["--note=my secret", "next", "token"],
    ["--note=my secret", "[redacted]", "token"],
  ],
  [["--token"], ["--token"]],
])("arguments %j are kept as %j", (given, kept) => {
  expect(sanitizeArgv(given)).toEqual(kept);
});

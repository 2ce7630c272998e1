import { mkdirSync, mkdtempSync, readFileSync, rmSync, statSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { beforeEach, expect, test } from "vitest";
import { createMainLogWriter } from "./mainLog.ts";
import { redactQuoted } from "./redactQuoted.ts";

let folder: string;
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), "main-log-"));
});

/** The kept lines without their times. */
const kept = (name = "main.log") =>
  readFileSync(join(folder, name), "utf8")
    .split("\n")
    .slice(0, -1)
    .map((line) => line.slice("2026-12-01T08:00:00.000Z ".length));

test.each([
  [`opened "Marie Tremblay", don't wait`, `opened "…", don't wait`],
  [`opened 'Sean O'Brien' in \`chart 4\``, "opened '…' in `…`"],
  [String.raw`note "she said \"no\" to Marie" kept`, `note "…" kept`],
  [`the patients' names aren't here`, `the patients' names aren't here`],
  [`'Zoé' and 'L'Écuyer'.`, `'…' and '…'.`],
  [`no chart for "Marie Trem`, `no chart for "…"`],
  [`near 'Tremblay' and 'O'Br`, `near '…' and '…'`],
])("%s → %s", (line, masked) => {
  expect(redactQuoted(line)).toBe(masked);
});

test("whole lines with a known tag are kept, however they arrive", () => {
  const log = createMainLogWriter(folder);
  log.write("err", '[popular] run for "Ma');
  log.write("out", "[settle] shown\r\n[cua] engine words\n  [overlay] indented\n[Overlay] other case\n");
  log.write("err", Buffer.from('rie"\n[hud] '));
  log.write("err", "x".repeat(20 * 1024));
  log.write("err", `\n[hud] ${"y".repeat(5000)}\n`);
  log.write("err", 42);
  log.close();
  log.write("err", "[hud] after the end\n");
  expect(kept()).toEqual(["[settle] shown", '[popular] run for "…"', `[hud] ${"y".repeat(1994)} …[cut]`]);
});

test("a line that a power cut has torn costs itself alone", () => {
  writeFileSync(join(folder, "main.log"), "2026-12-01T08:00:00.000Z [hud] to");
  const log = createMainLogWriter(folder);
  for (const line of ["[session] previous=crashed\n", "[hud] next\n"]) log.write("err", line);
  log.close();
  expect(kept()).toEqual(["[hud] to", "[session] previous=crashed", "[hud] next"]);
});

test("a full log becomes the older one; one that can't be moved is emptied at the third try", () => {
  const line = `[session] ${"x".repeat(64)}\n`;
  const size = line.length + "2026-12-01T08:00:00.000Z ".length;
  const log = createMainLogWriter(folder, 2 * size);
  for (let written = 0; written < 5; written += 1) log.write("err", line);
  expect(kept().length).toBe(1);
  expect(kept("main.log.1").length).toBe(2);

  rmSync(join(folder, "main.log.1"));
  mkdirSync(join(folder, "main.log.1", "in the way"), { recursive: true });
  for (let written = 0; written < 5; written += 1) log.write("err", line);
  expect(kept().length).toBe(6);
  log.write("err", line);
  expect(statSync(join(folder, "main.log")).size).toBe(size);
  log.close();
});

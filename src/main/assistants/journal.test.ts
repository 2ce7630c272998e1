import { appendFileSync, readFileSync, writeFileSync } from "node:fs";
import { expect, it, vi } from "vitest";
import { freshHome } from "../../../test/support/freshHome.ts";
import { userDataFolder, userDataPath } from "../base/files/folders.ts";
import { buildJournalEntry, type JournalInput, readRecentEntries, writeAdvisorJournalEntry } from "./journal.ts";

const inHome = freshHome();

const file = () => userDataPath("assistant-journal/advisor-journal.jsonl");
const entry = (question: string, more: Partial<JournalInput> = {}) =>
  buildJournalEntry({ outcome: "answered", adapterId: "a", question, answer: "", tools: [], warnings: [], ...more });
const recent = async (count?: number) => (await readRecentEntries(count)).map(({ question }) => question);

it("an entry is bounded, and says how much there was", () => {
  const tools = [{ name: "t", input: { a: 1 }, ok: true, result: "x \n".repeat(400) }];
  const built = entry("q".repeat(3000), { tools, warnings: Array(20).fill("w") });
  expect(built).toMatchObject({ question: "q".repeat(2000), questionChars: 3000, warnings: { length: 16 } });
  expect(built.tools).toEqual([
    { name: "t", input: '{"a":1}', ok: true, resultChars: 1200, resultPreview: "x ".repeat(150) },
  ]);
});

it("is read newest first, past lines that are no entries", async () => {
  expect(await recent()).toEqual([]);
  await Promise.all(["1", "2", "3"].map((question) => writeAdvisorJournalEntry(entry(question))));
  appendFileSync(file(), "torn\n");
  expect(await recent(2)).toEqual(["3", "2"]);
});

it.each([
  [100, 200],
  [400_000, 3],
])("past 2 MiB of lines of %d bytes, the newest %d stay", async (size, kept) => {
  await writeAdvisorJournalEntry(entry("old"));
  appendFileSync(file(), `${"x".repeat(size)}\n`.repeat(2_400_000 / size));
  await writeAdvisorJournalEntry(entry("new"));
  expect([readFileSync(file(), "utf8").split("\n").length - 1, await recent()]).toEqual([kept, ["new"]]);
});

it("an entry that can't be written fails nobody, and the next is written", async () => {
  writeFileSync(userDataFolder(), "");
  await writeAdvisorJournalEntry(entry("lost"));
  vi.stubEnv("LOCALAPPDATA", inHome("elsewhere"));
  await writeAdvisorJournalEntry(entry("kept"));
  expect(await recent()).toEqual(["kept"]);
});

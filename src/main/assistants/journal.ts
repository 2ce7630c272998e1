// One line for each question to the clinician's assistant. The Doctor reads it when somebody says that an answer was wrong.
import { parseJsonObject, textOr } from "../../shared/json.ts";
import { cut, oneLine } from "../../shared/text.ts";
import { userDataPath } from "../base/files/folders.ts";
import { appendLine, readLines, writeLines } from "../base/files/lineFile.ts";
import { log, messageOf } from "../base/log.ts";
import { oneAtATime } from "../base/time/oneAtATime.ts";

export interface JournalInput {
  outcome: "answered" | "aborted" | "error";
  adapterId: string;
  question: string;
  answer: string;
  tools: { name: string; input: unknown; ok: boolean; result: string; note?: string }[];
  warnings: string[];
  error?: string;
  now?: Date;
}

export type AdvisorJournalEntry = ReturnType<typeof buildJournalEntry>;

const QUESTION_CAP = 2000;
const ANSWER_CAP = 500;
const TOOL_INPUT_CAP = 2000;
const RESULT_PREVIEW_CAP = 300;
const WARNINGS_MAX = 16;
const WARNING_CAP = 300;
const ERROR_CAP = 2000;

const MAX_BYTES = 2 * 1024 * 1024;
const TRIM_TARGET_BYTES = MAX_BYTES / 2;
const TRIM_KEEP = 200;

const journalPath = () => userDataPath("assistant-journal", "advisor-journal.jsonl");

const inTurn = oneAtATime();

export function buildJournalEntry(input: JournalInput) {
  const { outcome, adapterId, question, answer, tools, warnings, error, now = new Date() } = input;
  return {
    ts: now.toISOString(),
    outcome,
    adapterId,
    question: cut(question, QUESTION_CAP),
    questionChars: question.length,
    answerPreview: cut(answer, ANSWER_CAP),
    answerChars: answer.length,
    tools: tools.map(({ name, input, ok, result, note }) => ({
      name,
      input: cut(textOr(input, JSON.stringify(input) ?? ""), TOOL_INPUT_CAP),
      ok,
      resultChars: result.length,
      resultPreview: cut(oneLine(result), RESULT_PREVIEW_CAP),
      ...(note && { note: cut(note, WARNING_CAP) }),
    })),
    warnings: warnings.slice(0, WARNINGS_MAX).map((warning) => cut(oneLine(warning), WARNING_CAP)),
    ...(error !== undefined && { error: cut(error, ERROR_CAP) }),
  };
}

/** Ends when this entry and all before it are dealt with. Never fails. */
export function writeAdvisorJournalEntry(entry: AdvisorJournalEntry): Promise<void> {
  const written = inTurn(() => append(journalPath(), entry));
  return written.catch((error) => log("advisor-journal", `write failed: ${messageOf(error)}`));
}

/** Newest first, as they were stored. Never fails. */
export async function readRecentEntries(count?: number): Promise<Record<string, unknown>[]> {
  const wanted = count !== undefined && Number.isFinite(count) && count >= 1 ? Math.floor(count) : 5;
  const lines = await readLines(journalPath()).catch(() => []);
  const entries = lines.map(parseJsonObject).filter((entry) => entry !== null);
  return entries.slice(-wanted).reverse();
}

/** In the order they stood in. The newest is kept whatever its size. */
export function keepNewestWithinBudget(lines: string[], maxBytes: number, maxCount: number): string[] {
  const kept: string[] = [];
  let bytes = 0;
  for (const line of lines.toReversed()) {
    bytes += Buffer.byteLength(line) + 1;
    if (kept.length >= maxCount || (bytes > maxBytes && kept.length > 0)) break;
    kept.unshift(line);
  }
  return kept;
}

async function append(path: string, entry: AdvisorJournalEntry): Promise<void> {
  if ((await appendLine(path, JSON.stringify(entry))) <= MAX_BYTES) return;
  writeLines(path, keepNewestWithinBudget(await readLines(path), TRIM_TARGET_BYTES, TRIM_KEEP));
}

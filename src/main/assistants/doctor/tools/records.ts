// The tools that read what the engine and the clinician's assistant have left on disk.
import { readdir, readFile } from "node:fs/promises";
import { homedir } from "node:os";
import { join } from "node:path";
import { jsonIn, parseJsonObject } from "../../../../shared/json.ts";
import { counted } from "../../../../shared/text.ts";
import { chartsTempDir } from "../../../base/files/folders.ts";
import { messageOf } from "../../../base/log.ts";
import { countUpTo, type ToolInput } from "../../chat/tools.ts";
import { readRecentEntries } from "../../journal.ts";
import { newestFirst } from "../newestFirst.ts";

const SAMPLE_SIZE = 5;
const AUDIT_RUNS = ["fast_path_replay/*/", "fast_path/*/", "agentic/*/"];
const TOOLS_PER_ENTRY = 15;
const JOURNAL_CEILING_CHARS = 60_000;

export async function inspectChartJsonl() {
  const folder = chartsTempDir();
  if (!(await readdir(folder).catch(() => null))) return { found: false, message: "no chart-walk runs on disk" };
  const [file] = newestFirst(folder, "*.jsonl");
  if (!file) return { found: false, message: "no JSONL files" };

  const lines = (await readFile(file, "utf8")).split(/\r?\n/).filter((line) => line.trim());
  const rows: unknown[] = [];
  const errors: string[] = [];
  for (const [at, line] of lines.entries()) {
    try {
      rows.push(jsonIn(line));
    } catch (error) {
      errors.push(`Line ${at + 1}: ${messageOf(error)}`);
    }
  }
  return {
    file,
    totalLines: lines.length,
    validRows: rows.length,
    parseErrors: errors.slice(0, SAMPLE_SIZE),
    sampleRows: rows.slice(0, SAMPLE_SIZE),
  };
}

export async function readRecentCuaLog({ lines }: ToolInput) {
  const [auditDir] = newestFirst(join(process.env.USERPROFILE || homedir(), ".corvane-cua", "audit"), ...AUDIT_RUNS);
  if (!auditDir) return { found: false, message: "no CUA audit logs on disk" };

  const numberOf = (name: string) => Number(/\d+/.exec(name));
  const steps = (await readdir(auditDir))
    .filter((name) => /^step_\d+\.json$/.test(name))
    .sort((a, b) => numberOf(a) - numberOf(b));
  const told: string[] = [];
  for (const name of steps.slice(-(countUpTo(1000, lines) ?? 200))) {
    const step = parseJsonObject(await readFile(join(auditDir, name), "utf8").catch(() => ""));
    if (step) told.push(`[step ${step.step}] ${step.reasoning ?? ""}`);
  }
  return { auditDir, totalSteps: steps.length, tail: told.join("\n\n") };
}

export async function readRecentAssistantLog({ count }: ToolInput) {
  const recent = await readRecentEntries(countUpTo(20, count));
  const entries: object[] = [];
  let chars = 0;
  for (const entry of recent.map(withFewTools)) {
    chars += JSON.stringify(entry).length;
    if (chars > JOURNAL_CEILING_CHARS && entries.length > 0) break;
    entries.push(entry);
  }
  const dropped = recent.length - entries.length;
  const note = `${counted(dropped, "older entry", "older entries")} omitted to stay under the output ceiling — call again with a smaller count if you need them.`;
  return { count: entries.length, ...(dropped > 0 && { truncated: true, note }), entries };
}

function withFewTools(entry: Record<string, unknown>): object {
  const { tools } = entry;
  if (!Array.isArray(tools) || tools.length <= TOOLS_PER_ENTRY) return entry;
  return { ...entry, tools: tools.slice(0, TOOLS_PER_ENTRY), toolsElided: tools.length - TOOLS_PER_ENTRY };
}

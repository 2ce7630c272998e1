import type { PopularTaskTrace } from "../../../shared/runs/popularTasks.ts";
import { log } from "../../base/log.ts";
import type { PaneIdentityTrace } from "../../engine/rows/record/paneIdentity.ts";
import type { RecordRowSummary } from "../../engine/rows/record/recordRows.ts";
import {
  buildRecordJournalRow,
  type RecordReadEnd,
  type RecordReadStart,
  recordPartialRules,
} from "../../engine/rows/record/trace.ts";
import {
  formatPaneIdentityLine,
  formatRecordGateLine,
  formatRecordIdentityLine,
  formatRecordResultLine,
  formatRecordSpawnEndLine,
} from "../../engine/rows/record/traceLines.ts";
import { appendJournalIndexRow } from "../../watchtower/journal/journalIndex.ts";

const TAG = "record";

/** What one record read leaves for support: lines in the main log and in its run's journal, and a row of the index. */
export class RecordAccount {
  /** Known once the engine has started. */
  runId: string | undefined;
  readonly #startedAtMs = Date.now();
  readonly #start: RecordReadStart;
  readonly #firstLines: string[];

  constructor(start: RecordReadStart, patientIdArg: boolean) {
    this.#start = start;
    const keyKind = start.identity.source === "cache-id" ? "pms-id" : "name";
    this.#firstLines = [
      formatRecordGateLine(start),
      formatRecordIdentityLine(start.identity, { keyKind, patientIdArg }),
    ];
    for (const line of this.#firstLines) log(TAG, line);
  }

  /** The run's journal closes before the read returns, so it has the rows judged by itself. */
  runTrace(judge: (rows: unknown[]) => { pane: PaneIdentityTrace; summary: RecordRowSummary }): PopularTaskTrace {
    const tagged = (line: string) => `[${TAG}] ${line}\n`;
    return {
      preSpawnLines: this.#firstLines.map(tagged),
      onRunId: (id) => {
        this.runId = id;
      },
      postRunLines(run) {
        const { pane, summary } = judge(run.rows);
        const result = formatRecordResultLine(summary, {
          ...run,
          at: "journal",
          rules: recordPartialRules(run, summary),
        });
        return [formatRecordSpawnEndLine(run), formatPaneIdentityLine(pane), result].map(tagged);
      },
    };
  }

  notePane(pane: PaneIdentityTrace): void {
    log(TAG, formatPaneIdentityLine(pane));
  }

  close(end: RecordReadEnd): void {
    const durationMs = Date.now() - this.#startedAtMs;
    appendJournalIndexRow(buildRecordJournalRow(this.#start, end, { runId: this.runId, durationMs }));
    const { outcome, reason, summary, rules = [] } = end;
    const runId = this.runId ?? "none";
    if (summary) log(TAG, formatRecordResultLine(summary, { ...end, runId, at: "return", rules }));
    if (outcome === "error") log(TAG, `error runId=${runId} reason=${reason}`);
    if (outcome === "cancelled") log(TAG, `cancelled runId=${runId}`);
  }
}

// Evidence for the maker: one run's, or what the workstation has noted lately. It leaves sealed, by the page.
import { readFile } from "node:fs/promises";
import { basename } from "node:path";
import { bundleFileName, LOCAL_CLINIC_LABEL } from "../../watchtower/bundles/bundleFiles.ts";
import { sealBundleInTurns } from "../../watchtower/bundles/format.ts";
import { handOverBundle } from "../../watchtower/bundles/handOver.ts";
import { bundleOfRun, isSafeRunId } from "../../watchtower/bundles/runBundles.ts";
import { readJournalIndexText } from "../../watchtower/journal/journalIndex.ts";
import { isRunActive } from "../../watchtower/journal/runJournal.ts";
import { readMainLogText } from "../../watchtower/mainLog.ts";
import { textArg } from "../arguments.ts";
import { type Answer, type Call, done, failed } from "../verb.ts";
import { clampJournalHours, clampMainLogHours, filterJournalWindow, filterMainLogWindow } from "./recentLines.ts";

const HOUR_MS = 3_600_000;

export async function pullBundle({ commandId, args }: Call): Promise<Answer> {
  const runId = textArg(args.runId) || textArg(args.run_id);
  if (!runId) return failed("missing_run_id");
  if (!isSafeRunId(runId)) return failed("bad_run_id");
  if (isRunActive(runId)) return failed("run_in_flight");
  const path = await bundleOfRun(runId);
  if (!path) return failed("bundle_not_found", { run_id: runId });
  const fileName = basename(path);
  const sealed = await readFile(path);
  const chunks = await handOverBundle({ commandId, runId, fileName }, sealed);
  return done({ file_name: fileName, run_id: runId, size: sealed.length, chunks });
}

/** A run may be on screen meanwhile, and Esc must be heard: every step takes its megabytes a piece at a time. */
export async function collectJournal({ commandId, args }: Call): Promise<Answer> {
  const now = Date.now();
  const hours = clampJournalHours(args.hours);
  const journal = await filterJournalWindow(readJournalIndexText(), now - hours * HOUR_MS);
  const mainLog =
    args.main_log === true &&
    (await filterMainLogWindow(readMainLogText(), now - clampMainLogHours(args.hours) * HOUR_MS).catch(() => null));
  const sealed = await sealBundleInTurns([
    { name: "journal-index.jsonl", pieces: journal.pieces },
    ...(mainLog ? [{ name: "main.log", pieces: mainLog.pieces }] : []),
  ]).catch(() => null);
  if (!sealed) return failed("seal_unavailable");
  const runId = `journal_${now}`;
  const fileName = bundleFileName(LOCAL_CLINIC_LABEL, runId, now);
  const chunks = await handOverBundle({ commandId, runId, fileName }, sealed);
  const rows = { rows: journal.rows, ...(mainLog && { main_log_rows: mainLog.rows }) };
  return done({ file_name: fileName, hours, ...rows, size: sealed.length, chunks });
}

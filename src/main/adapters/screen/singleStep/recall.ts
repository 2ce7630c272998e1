import type { TendwellRiskRow, TendwellRiskRows } from "../../../../shared/records/patients.ts";
import { chartsTempDir, discardFiles } from "../../../base/files/folders.ts";
import { probePMSAvailability } from "../../../engine/handOff/presence.ts";
import { parseRecallJsonl } from "../../../engine/rows/recallRows.ts";
import type { PaneText } from "../../../engine/rows/schedule/schedulePanes.ts";
import { runCUACommand } from "../../../engine/run/command.ts";
import { chartsJsonlPath, focusArgs } from "../../../engine/workflows.ts";
import { type PmsScreen, withPmsScreen } from "../../../tasks/screen/pmsScreen.ts";
import type { ScreenPms } from "../screenPms.ts";
import { beginStep } from "./step.ts";

const RECALL_TIMEOUT_MS = 4 * 60_000;
const SUCCESS_PANE_MS = 1400;
const LIST_GOES_ON = /\[recall\] WARNING:.*TRUNCATED/i;

/** Reads who is due for a recall. A failure is told in the answer alone, and leaves no pane. */
export async function readRecallsOnScreen(pms: ScreenPms): Promise<TendwellRiskRows> {
  const availability = probePMSAvailability(pms.exeNameWithoutExt, pms.mockTitlePattern);
  if (availability === "none") {
    return failedScan(`${pms.descriptor.displayName} isn't running. Open it and re-run the Tendwell scan.`);
  }
  return withPmsScreen(pms, { pauseLabel: `${pms.pmsId}-recall`, echoTag: null, availability }, async (screen) => {
    const outputPath = chartsJsonlPath(chartsTempDir(), "corvane_od_tendwell_recall");
    try {
      return await scan(pms, screen, outputPath);
    } finally {
      discardFiles(outputPath);
    }
  });
}

async function scan(pms: ScreenPms, screen: PmsScreen, outputPath: string): Promise<TendwellRiskRows> {
  let truncated = false;
  const options = await beginStep(screen, {
    id: "tendwell",
    title: "Tendwell — reading the recall list",
    read(line) {
      truncated ||= LIST_GOES_ON.test(line);
    },
  });
  const { exitCode, stderr } = await runCUACommand(
    [
      "tendwell-recall",
      "--pms",
      pms.pmsId,
      "--pms-version",
      pms.version,
      "--output",
      outputPath,
      ...focusArgs(screen.hwnd),
    ],
    { ...options, timeoutMs: RECALL_TIMEOUT_MS, watchtower: { pmsId: pms.pmsId } },
  );
  if (exitCode !== 0) return failedScan(`Tendwell recall read failed (exit ${exitCode}): ${stderr.slice(-300)}`);
  const rows = await parseRecallJsonl(outputPath);
  await screen.showSuccess(successPane(pms, rows.length, truncated), SUCCESS_PANE_MS);
  return scanOf(rows, truncated);
}

function successPane(pms: ScreenPms, count: number, truncated: boolean): PaneText {
  if (!truncated) {
    return {
      headline: "Tendwell scan complete",
      detail: `${count} recall(s) read from ${pms.descriptor.displayName}.`,
    };
  }
  return {
    headline: "Tendwell scan read the first screen",
    detail: `${count} recall(s) read — the list continues below; results are partial.`,
    incomplete: true,
  };
}

function scanOf(rows: TendwellRiskRow[], capped: boolean): TendwellRiskRows {
  const assessedAt = new Date().toISOString();
  return { rows, assessedAt, totalActivePatients: rows.length, capped, recallDataAvailable: rows.length > 0 };
}

function failedScan(error: string): TendwellRiskRows {
  return { ...scanOf([], false), error };
}

import { join } from "node:path";
import { counted } from "../../../../shared/text.ts";
import { chartsTempDir, discardFiles } from "../../../base/files/folders.ts";
import { writeForNow } from "../../../base/files/wholeFile.ts";
import { probePMSAvailability } from "../../../engine/handOff/presence.ts";
import { withDoubt } from "../../../engine/output/sentences.ts";
import { type ChartOdontogramResult, runChartOdontogramWorkflow } from "../../../engine/workflows.ts";
import { type PmsScreen, withPmsScreen } from "../../../tasks/screen/pmsScreen.ts";
import type { OdontogramWritePlan } from "../../openDental/charting/plan/writePlan.ts";
import type { ScreenPms } from "../screenPms.ts";
import { beginStep, leaveFailure } from "./step.ts";

const CHART_ODONTOGRAM_TIMEOUT_MS = 4 * 60_000;

/** Has the engine enter a plan's findings in the patient's chart. Answers the engine's own account, also a bad one. */
export async function chartOnScreen(pms: ScreenPms, plan: OdontogramWritePlan): Promise<ChartOdontogramResult> {
  const { displayName } = pms.descriptor;
  const availability = probePMSAvailability(pms.exeNameWithoutExt, pms.mockTitlePattern);
  if (availability === "none") {
    const error = `${displayName} is not running. Start it and log in, then push again.`;
    return { success: false, attempted: 0, completed: 0, items: [], error };
  }
  const work = { pauseLabel: `${pms.pmsId}-charting`, echoTag: "cua-chart", availability };
  return withPmsScreen(pms, work, async (screen) => {
    const result = await enterFindings(pms, screen, plan);
    const { attempted, completed, error = "", brokeOff, cancelled: stopped } = result;
    const whereToLook = brokeOff ? "the patient's chart" : null;
    if (completed > 0 && !brokeOff) {
      await screen.showSuccess({
        headline: `Charted in ${displayName}`,
        detail: `${completed} of ${counted(attempted, "item")} written on-screen; verifying…`,
        ...((!result.success || completed < attempted) && { incomplete: true }),
      });
    } else {
      const otherwise = whereToLook ? undefined : "The writer completed no items — falling back to the direct write.";
      leaveFailure(screen, {
        headline: "Couldn't chart on-screen",
        detail: error,
        otherwise,
        mayHaveWritten: true,
        whereToLook,
        stopped,
      });
    }
    return whereToLook ? { ...result, error: withDoubt(error, whereToLook) } : result;
  });
}

async function enterFindings(pms: ScreenPms, screen: PmsScreen, plan: OdontogramWritePlan) {
  const findings = counted(plan.items.length, "finding");
  const title = `Charting ${findings} into ${pms.descriptor.displayName}`;
  const options = await beginStep(screen, { id: "chart-write", title });
  const planPath = join(chartsTempDir(), `corvane_od_writeplan_${process.pid}_${Date.now()}.json`);
  try {
    // Only the database lane judges codes that staff chose: the engine's file has no such field.
    const text = JSON.stringify(plan, (field, value) => (field === "finding" ? undefined : value));
    writeForNow(planPath, text);
    return await runChartOdontogramWorkflow({
      ...options,
      planPath,
      pmsVersion: pms.version,
      focusHwnd: screen.hwnd ?? undefined,
      timeoutMs: CHART_ODONTOGRAM_TIMEOUT_MS,
    });
  } finally {
    discardFiles(planPath);
  }
}

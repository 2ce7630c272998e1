import { isJsonObject, textOr } from "../../../../shared/json.ts";
import type { AvailabilityOptions } from "../../../../shared/records/adapter.ts";
import type { AvailabilityResult, AvailabilitySlot } from "../../../../shared/records/schedule.ts";
import { counted } from "../../../../shared/text.ts";
import { pause } from "../../../base/time/timing.ts";
import { StoppedBeforeStartError } from "../../../engine/gates/MouseTurn.ts";
import { type PmsAvailability, probePMSAvailability } from "../../../engine/handOff/presence.ts";
import { parseLastJsonObject } from "../../../engine/output/result.ts";
import { enterRun, leaveRun } from "../../../engine/process/children.ts";
import { runCUACommand } from "../../../engine/run/command.ts";
import { focusArgs } from "../../../engine/workflows.ts";
import { inTurn, wantingScreen, withPmsScreen } from "../../../tasks/screen/pmsScreen.ts";
import { launchOrFocusPMS } from "../../launcher/launchOrFocusPMS.ts";
import type { ScreenPms } from "../screenPms.ts";
import { beginStep, leaveFailure } from "./step.ts";

const ONE_DAY_TIMEOUT_MS = 5 * 60_000;
const DAYS_AHEAD_TIMEOUT_MS = 15 * 60_000;
const DEFAULT_MINUTES = 30;
const SUCCESS_PANE_MS = 1500;
const START_WAIT_MS = 150_000;
const START_PROBE_MS = 3000;
/** Its process is there before its windows are. */
const START_SETTLE_MS = 5000;

/** Reads the schedule's open times: of one date, of the coming days, or else of today. */
export async function readAvailabilityOnScreen(
  pms: ScreenPms,
  wanted: AvailabilityOptions,
): Promise<AvailabilityResult> {
  const availability = await wantingScreen(() => findOrStart(pms));
  if (availability === "none") {
    const detail = `${pms.descriptor.displayName} isn't running and couldn't be started automatically. Open it on the Appointments view and retry.`;
    return { success: false, detail, slots: [] };
  }
  const days = daysOf(wanted);
  const work = { pauseLabel: `${pms.pmsId}-availability`, echoTag: "cua-avail", availability };
  return withPmsScreen(pms, work, async (screen) => {
    const title = `Reading open availability ${days.words}`;
    const options = await beginStep(screen, { id: "availability", title, env: { CORVANE_CUA_STUB: "0" } });
    const run = await runCUACommand(
      [
        ...["get-availability", "--pms", pms.pmsId, "--pms-version", pms.version, "--real"],
        ...["--duration", String(wanted.durationMinutes || DEFAULT_MINUTES), ...days.flags, ...focusArgs(screen.hwnd)],
      ],
      {
        ...options,
        timeoutMs: wanted.daysAhead ? DAYS_AHEAD_TIMEOUT_MS : ONE_DAY_TIMEOUT_MS,
        watchtower: { pmsId: pms.pmsId },
      },
    );
    const result = resultOf(parseLastJsonObject(run.stdout));
    if (result.success) {
      const slots = counted(result.slots.length, "open slot");
      await screen.showSuccess({ headline: "Schedule read", detail: `${slots} ${days.words}.` }, SUCCESS_PANE_MS);
    } else {
      const failure = { detail: result.detail, mayHaveWritten: false, stopped: run.cancelled !== null };
      leaveFailure(screen, { headline: "Couldn't read the schedule", ...failure });
    }
    return result;
  });
}

/** A caller on the phone asks for open times when nobody may be at the desk to open the practice software. */
async function findOrStart(pms: ScreenPms): Promise<PmsAvailability> {
  const probe = () => probePMSAvailability(pms.exeNameWithoutExt, pms.mockTitlePattern);
  const found = probe();
  if (found !== "none") return found;
  const { status } = await inTurn(() => launchOrFocusPMS({ adapterId: pms.descriptor.id }));
  return status === "launched" || status === "focused" ? waitForStart(probe) : "none";
}

/** Counts as a run meanwhile: whoever cancels the start's card doesn't want the mouse taken a moment later. */
async function waitForStart(probe: () => PmsAvailability): Promise<PmsAvailability> {
  const standIn = enterRun();
  const wait = async (ms: number) => {
    await Promise.race([pause(ms), standIn.whenCancelled]);
    if (standIn.cancelled) throw new StoppedBeforeStartError();
  };
  try {
    for (let waited = 0; waited < START_WAIT_MS; waited += START_PROBE_MS) {
      await wait(START_PROBE_MS);
      const started = probe();
      if (started === "none") continue;
      await wait(START_SETTLE_MS);
      return started;
    }
    return "none";
  } finally {
    leaveRun(standIn);
  }
}

/** Which days are read, for the person and for the engine. */
function daysOf({ onDate, daysAhead }: AvailabilityOptions): { words: string; flags: string[] } {
  if (onDate) return { words: `for ${onDate}`, flags: ["--on-date", onDate] };
  if (daysAhead) return { words: `for the next ${daysAhead} days`, flags: ["--days-ahead", String(daysAhead)] };
  return { words: "for today", flags: ["--fast-grid-only"] };
}

function resultOf(said: Record<string, unknown> | null): AvailabilityResult {
  if (!said) return { success: false, detail: "availability read did not report a result", slots: [] };
  const { success, detail, slots, mode, warning } = said;
  return {
    success: success === true,
    detail: String(detail ?? ""),
    slots: Array.isArray(slots) ? slots.filter(isJsonObject).flatMap(slotOf) : [],
    ...(typeof mode === "string" && { mode }),
    ...(typeof warning === "string" && { warning }),
  };
}

function slotOf(slot: Record<string, unknown>): AvailabilitySlot[] {
  const time = textOr(slot.time, "").trim();
  const given = ["date", "providerName", "providerId"].filter((field) => textOr(slot[field], ""));
  return time ? [{ time, ...Object.fromEntries(given.map((field) => [field, slot[field]])) }] : [];
}

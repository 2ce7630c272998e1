// The engine's command line for each popular task. A value that can't be used is left off.

import { clamp } from "../../../../shared/clamp.ts";
import { isSkillTaskId } from "../../../../shared/runs/lane.ts";
import type { PopularTaskId } from "../../../../shared/runs/popularTasks.ts";
import { isCalendarDay } from "../../../base/time/localDay.ts";
import { flagWith } from "../../../engine/run/flagWith.ts";
import { resolveChartScope } from "./chartScope.ts";
import { goalForEngine, paramStr, type TaskParams } from "./params.ts";

/**
 * Budgets are in seconds. The calendar's is fixed; the ledger's can be asked for within the bounds
 * below.
 */
const CALENDAR_SYNC_BUDGET_S = 480;
const LEDGER_BUDGET_DEFAULT_S = 600;
const LEDGER_BUDGET_MIN_S = 60;
const LEDGER_BUDGET_MAX_S = 780;
/** Windows takes 32,767 characters; the rest is for the interpreter's path, the side files and the window. */
const LONGEST_COMMAND_LINE = 31_000;

/**
 * A run's configuration fits this shape too, which lets admission measure the command line before
 * the run exists.
 */
interface TaskCommand {
  taskId: PopularTaskId;
  pmsId: string;
  pmsVersion: string;
  params?: TaskParams;
}

/**
 * Puts the task and its practice system first, then the flags of that task's row in `TASK_FLAGS`.
 * Each row gives groups of arguments, and an empty group vanishes when they are flattened. The
 * window handle is passed on only if it is a whole number, which may be negative.
 */
export function buildArgs(task: TaskCommand, outputPath: string | null, focusHwnd: string | null): string[] {
  const { taskId, pmsId, pmsVersion, params = {} } = task;
  return [
    ...[taskId, "--pms", pmsId, "--pms-version", pmsVersion],
    ...flag("--output", outputPath),
    ...TASK_FLAGS[taskId](params).flat(),
    "--skills",
    ...flag("--focus-hwnd", focusHwnd, (handle) => /^-?\d+$/.test(handle)),
  ];
}

/** Each argument is put in quotes there, and a quote or a backslash in it may need another backslash. */
export function fitsCommandLine(args: string[]): boolean {
  // Counts the worst case: `say "hi"` has 8 characters, its two quotes gain a backslash each and
  // the outer quotes add two more, which makes 12. One space between arguments is counted as well.
  return args.map((argument) => `"${argument.replace(/["\\]/g, "\\$&")}"`).join(" ").length <= LONGEST_COMMAND_LINE;
}

/**
 * The record type demands a row for each task id, so a new task won't compile without one.
 * `allowWrite` has an effect only in rows that call it. The plan and the known links travel as
 * paths of files that `SideFiles.write` fills. For `claim-status`, leaving `includePreauths` unset
 * sends neither flag, which is different from false.
 */
const TASK_FLAGS: Record<PopularTaskId, (params: TaskParams) => string[][]> = {
  "sync-calendar": (p) => [
    flag("--date", paramStr(p.date) ?? "today"),
    flag("--scope", p.scope),
    flag("--identity-only-time", p.identityOnlyTime),
    flag("--known-links", p.knownLinksFile),
    flag("--budget-s", CALENDAR_SYNC_BUDGET_S),
  ],
  "find-overdue": (p) => [flag("--months", paramStr(p.months) ?? "6")],
  "find-condition": (p) => [flag("--condition", p.condition)],
  "find-appointments": (p) => [flag("--from-date", p.fromDate), flag("--to-date", p.toDate)],
  "write-note": (p) => [
    flag("--patient", p.patient),
    flag("--note", p.note),
    flag("--visit-date", p.visitDate, isCalendarDay),
    flag("--visit-time", p.visitTime, isClockTime),
    allowWrite(p),
  ],
  "open-patient": (p) => [flag("--patient", p.patient)],
  "chart-write": (p) => [flag("--patient", p.patient), flag("--plan-file", p.planFile), allowWrite(p)],
  "read-chart": (p) => [flag("--pat-num", p.patNum), flag("--patient", p.patient), ...chartScope(p)],
  "read-record": (p) => [
    flag("--patient", p.patient),
    flag("--patient-id", p.patientId),
    flag("--appt-date", p.appointmentDate),
    flag("--appt-time", p.appointmentTime),
    flag("--appt-column", p.appointmentColumn),
    ...chartScope(p),
  ],
  "identity-enrich": (p) => [
    ...(Array.isArray(p.patients) ? p.patients.map((patient) => flag("--patient", patient)) : []),
    flag("--max-patients", p.maxPatients),
  ],
  "run-skill": (p) => [flag("--skill", p.skillTaskId, isSkillTaskId), allowWrite(p)],
  "insurance-eligibility": onePatientsLedger,
  "ledger-read": onePatientsLedger,
  "claim-status": (p) => [
    flag("--days-old-min", p.daysOldMin, isDigits),
    flag("--days-old-max", p.daysOldMax, isDigits),
    p.includePreauths === true ? ["--include-preauths"] : [],
    p.includePreauths === false ? ["--no-include-preauths"] : [],
    ledgerBudget(p),
  ],
  "do-task": (p) => [flag("--goal", goalForEngine(p)), flag("--name", paramStr(p.name)?.slice(0, 80)), allowWrite(p)],
};

/**
 * Drops the name together with an unusable value, so no flag is left to swallow the argument after
 * it.
 */
function flag(name: string, value: unknown, isUsable: (text: string) => boolean = () => true): string[] {
  const text = paramStr(value);
  return text !== undefined && isUsable(text) ? flagWith(name, text) : [];
}

/**
 * Only a real `true` permits writing; the text "true" or a 1 doesn't.
 */
function allowWrite(params: TaskParams): string[] {
  return params.allowWrite === true ? ["--allow-write"] : [];
}

/**
 * When no scope can be resolved, all three flags are left off.
 */
function chartScope(params: TaskParams): string[][] {
  const scope = resolveChartScope(params.chartScope);
  return [
    flag("--odontograms", scope?.odontograms),
    flag("--perio-exams", scope?.perioExams),
    flag("--notes-years", scope?.notesYears),
  ];
}

function onePatientsLedger(params: TaskParams): string[][] {
  return [flag("--pat-num", params.patNum), flag("--patient", params.patient), ledgerBudget(params)];
}

function ledgerBudget({ budgetS }: TaskParams): string[] {
  // A missing or unreadable budget becomes NaN and so gets the default, as do zero and negative
  // numbers: -5 gives 600. Usable ones are rounded and then clamped, so 30 gives 60 and 900 gives
  // 780.
  const asked = Number(paramStr(budgetS));
  const seconds = Number.isFinite(asked) && asked > 0 ? Math.round(asked) : LEDGER_BUDGET_DEFAULT_S;
  return flag("--budget-s", clamp(seconds, LEDGER_BUDGET_MIN_S, LEDGER_BUDGET_MAX_S));
}

/**
 * Refuses signs, decimals and empty text.
 */
function isDigits(text: string): boolean {
  return /^\d+$/.test(text);
}

/**
 * Takes 24-hour times and those with am or pm: "13:30", "0:15" and "1:30 pm" pass, "13:30 pm" and
 * "0:15 am" don't. Text that doesn't match leaves the minutes undefined, and NaN fails the
 * comparison.
 */
function isClockTime(text: string): boolean {
  const [, hours, minutes, meridiem] = /^(\d{1,2}):(\d{2})(?::\d{2})?\s*([ap]\.?m\.?)?$/i.exec(text) ?? [];
  const hour = Number(hours);
  return Number(minutes) <= 59 && (meridiem ? hour >= 1 && hour <= 12 : hour <= 23);
}

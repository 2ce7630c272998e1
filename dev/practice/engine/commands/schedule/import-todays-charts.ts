/*
 * Plays the import of a day's charts, steered by the engine's wishes. It first settles how the run
 * is to go, then writes the schedule to a file beside the output, and after that appends one JSON
 * line to the output for each chart read. The result at the end is worked out from the same
 * counts. Because the files grow as the run goes on, a run that dies midway leaves behind what it
 * had read.
 */
import { appendFileSync, statSync, writeFileSync } from "node:fs";
import { dayFromToday, OPERATORIES, PATIENTS, PROVIDERS, type PracticePatient, VISITS } from "../../../day.ts";
import type { Call } from "../../call.ts";
import type { CommandResult, Engine } from "../../Engine.ts";
import { perceptionMode } from "../../library/clinicConfig.ts";
import { followRules } from "../../library/rules.ts";
import type { EngineWishes } from "../../wishes.ts";

type Day = NonNullable<EngineWishes["day"]>;

export const call: Call = { needs: ["pms", "pms-version", "output"], takes: ["focus-hwnd"], onScreen: true };

/** Reads the day's schedule, then opens the chart of everyone on it. */
export default async function importTodaysCharts(engine: Engine): Promise<CommandResult> {
  const { output = "", pms = "" } = engine.flags;
  // Seeing no controls matters only if the software isn't worked by its picture alone. This
  // failure takes precedence over a wished one.
  const isBlind = engine.wishes.seesNoControls && perceptionMode(pms) !== "vlm-only";
  const fails = isBlind ? { reason: "click target not located", at: "Chart module" } : engine.wishes.fails;
  // A failing run reads no charts unless patientsFirst says how many come before the failure.
  const { day = "full", patientsFirst = fails ? 0 : PATIENTS.length, trouble } = engine.wishes;
  const today = VISITS.filter((visit) => visit.day === 0);
  // An unreadable schedule gives charts only if patientsFirst was wished for outright. An empty or
  // wrong day gives none.
  const findsCharts = day === "full" || (!isReadable(day) && engine.wishes.patientsFirst !== undefined);
  // Filtering the patients rather than the visits keeps someone with two visits today from being
  // read twice. The charts follow the order of PATIENTS, not of the schedule.
  const patients = findsCharts ? PATIENTS.filter(({ id }) => today.some((visit) => visit.patient === id)) : [];

  engine.say(`[agentic] run practice-${process.pid} — logs at ${output}.log`);
  if (process.env.CORVANE_CUA_CAPTURE_EXCLUDE === "1" && !engine.wishes.old) engine.say("[capture] mode=exclude");
  engine.tell("lane", { mode: "replay", task: "read_record", skill_task: "read_record", skill_trust: "live-verified" });

  await engine.step("Open the schedule", "executed", async () => {
    await followRules(engine, "read_record");
    await engine.think("I'm looking for today's column in the schedule.");
    await engine.click();
    if (isBlind) await engine.think("The window shows me almost no controls, and the Chart module is not among them.");
  });
  // Empties what an earlier run left, since the charts are appended, and makes sure that the file
  // exists for statSync even when no chart is read.
  writeFileSync(output, "");
  writeFileSync(`${output}.schedule.json`, JSON.stringify(schedule(day, today), null, 2));

  for (const patient of patients.slice(0, patientsFirst)) {
    await engine.step(`Read ${patient.firstName} ${patient.lastName}'s chart`, "executed", async () => {
      await engine.think(`${patient.firstName} ${patient.lastName} is next.`);
      await engine.click(patient.id);
      await engine.pass();
    });
    appendFileSync(output, `${JSON.stringify(chart(patient))}\n`);
    // Comes after the append, so the output holds one whole line when the process dies.
    if (trouble === "crashes half-way") process.abort();
  }

  // patientsFirst can exceed the patients found, as its default counts the whole practice: with 8
  // found and 3 wished for, 3 are read; with 20 wished for, 8.
  const read = Math.min(patients.length, patientsFirst);
  return {
    success: !fails,
    output_path: read > 0 ? output : null,
    file_size_bytes: statSync(output).size,
    detail: fails ? `stopped at replay: ${read}/${patients.length} patients` : `${read} charts read`,
    summary: {
      patients: read,
      ...(fails && { escalation_reason: fails.reason, escalation_action_desc: fails.at }),
    },
  };
}

/**
 * Any other value of day is itself the reason why the grid can't be read, and schedule passes it
 * on as such.
 */
function isReadable(day: Day): boolean {
  return day === "full" || day === "empty" || day === "wrong day";
}

function schedule(day: Day, visits: typeof VISITS) {
  const today = dayFromToday(0);
  const seen = day === "wrong day" ? dayFromToday(1) : today;
  return {
    todays_date_observed: seen,
    visible_day_label: seen,
    expected_date: today,
    date_verified: seen === today,
    grid_readable: isReadable(day),
    ...(!isReadable(day) && { unreadable_reason: day }),
    capture_geometry: { capture_width: 1920, downsample_ratio: day === "capture_too_wide" ? 3.2 : 1.2 },
    appointments: day === "full" ? visits.map(scheduleRow) : [],
  };
}

function scheduleRow({ patient: id, time, minutes, operatory }: (typeof VISITS)[number]) {
  const patient = PATIENTS.find((one) => one.id === id);
  const column = OPERATORIES.find((one) => one.id === operatory);
  // The column is named after its hygienist if it has one, otherwise after its dentist.
  const provider = PROVIDERS.find((one) => one.id === (column?.hygienist ?? column?.dentist));
  return {
    patient_name: `${patient?.firstName} ${patient?.lastName}`,
    pms_patient_id: String(id),
    appt_time: time,
    duration_minutes: minutes,
    column_label: `${provider?.firstName} ${provider?.lastName}`,
  };
}

/**
 * The fields taken out here go back under other names or in another form; the rest of the patient
 * passes through unchanged.
 */
function chart({ id, sex, status, phone, ...patient }: PracticePatient) {
  return {
    externalId: String(id),
    ...patient,
    sex: { male: "M", female: "F", unknown: "" }[sex],
    wirelessPhone: phone,
    status: status === "active" ? "Patient" : "Inactive",
  };
}

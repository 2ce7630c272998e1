/*
 * Plays the reading of one day's schedule and reports both the visits and the patients behind
 * them. The wishes decide which day is seen, and everything after that is built from the visits of
 * the day seen, not the day asked for. The result carries both dates, so that a caller can tell
 * whether the right day was read.
 */
import { readFileSync } from "node:fs";
import { dayFromToday } from "../../../day.ts";
import type { CommandResult, Engine } from "../../Engine.ts";
import { calendarRow, visitsBetween } from "../../pms/scheduleRows.ts";
import { runTask, showsPatientNumbers, taskCall } from "../../popularTask.ts";

export const call = taskCall({ takes: ["date", "scope", "identity-only-time", "known-links", "budget-s"] });

/** Reads one day's grid, then finds out who each patient is; those of the known links it needn't look up. */
export default function syncCalendar(engine: Engine): Promise<CommandResult> {
  const { date = "today", scope = "all columns", "known-links": linksFile } = engine.flags;
  const { day = "full", fails } = engine.wishes;
  const expected = date.toLowerCase() === "today" ? dayFromToday(0) : date;
  const seen = day === "wrong day" ? dayFromToday(1) : expected;
  const isReadable = day === "full" || day === "empty" || day === "wrong day";
  const visits = day === "empty" ? [] : visitsBetween(seen, seen);
  const links: Record<string, string>[] = linksFile ? JSON.parse(readFileSync(linksFile, "utf8")) : [];

  // Where the software shows no patient numbers, nobody is identified and this list stays empty.
  const identities = (showsPatientNumbers(engine) ? visits : []).map((visit) => {
    const { appt_time, patient_name } = calendarRow(visit);
    // Time and name must both match, since either alone could fit several visits. A visit without
    // a link takes its number from the schedule.
    const known = links.find((link) => link.appt_time === appt_time && link.patient_name === patient_name);
    const pms_patient_id = known?.pms_patient_id ?? String(visit.patient);
    const identity_captured_via = known ? "known-link" : "hover";
    return { tbl: "appt_identity", appt_time, patient_name, pms_patient_id, identity_captured_via };
  });
  const [morning = [], afternoon = []] = [true, false].map((early) =>
    visits.filter(({ time }) => time < "12:00" === early).map(calendarRow),
  );
  return runTask(engine, {
    job: "calendar_sync",
    steps: [
      { title: "Open the schedule", thought: `I'm looking for ${expected}, in ${scope}.` },
      { title: "Read the morning", thought: "I'm reading the grid from the top.", rows: morning },
      { title: "Read the afternoon", thought: "I'm scrolling down.", rows: afternoon },
      { title: "Find out who is who", thought: `I know ${links.length} of them already.`, rows: identities },
    ],
    detail: `${visits.length} appointments read.`,
    says: {
      expected_date: expected,
      observed_date_label: seen,
      date_verified: seen === expected,
      grid_readable: isReadable,
      ...(!isReadable && { unreadable_reason: day }),
      ...(visits.length === 0 && { empty_day: fails ? "unconfirmed" : "confirmed" }),
    },
  });
}

// What a clinician may ask the practice's model. The calls are scripted; what it then says comes from the tools' answers.

import type { PatientSummary } from "../../../../../src/shared/records/patients.ts";
import type { Appointment } from "../../../../../src/shared/records/schedule.ts";
import { dayFromToday } from "../../../day.ts";
import type { Play } from "./play.ts";
import { call, type Reply } from "./reply.ts";

const ending = (result: {
  applied?: boolean;
  success?: boolean;
  error?: string;
  detail?: string;
  reason?: string;
}) => ({
  says: result.applied || result.success ? "Done." : `Not done: ${result.error ?? result.detail ?? result.reason}`,
});

const listing = <Row>(rows: Row[] | undefined, line: (row: Row) => string): Reply => ({
  says: rows?.map(line).join("\n") || "I couldn't read that on this connection.",
});

/** One call that changes something, and a word on how it went. */
const change = (question: string, tool: string, input: () => object): Play => ({
  question,
  rounds: [() => call(tool, input()), ending],
});

const onScreen = (question: string, workflow_name: string, goal: () => string): Play =>
  change(question, "run_pms_workflow", () => ({ user_request: question, workflow_name, goal: goal(), writes: true }));

export const ASK_PLAYS: Play[] = [
  {
    question: "Who is coming today?",
    rounds: [
      () => call("list_appointments", { from_date: dayFromToday(0), to_date: dayFromToday(0) }, "One moment."),
      ({ results }) => listing<Appointment>(results, (visit) => `${visit.startsAt.slice(11, 16)} ${visit.patientName}`),
    ],
  },
  {
    question: "When was Tremblay born?",
    rounds: [
      () => call("ask_user", { question: "Which Tremblay?", options: ["Amélie", "Hanna"] }),
      ({ choice = "Tremblay" }) => call("search_patients_ext", { query: choice }),
      ({ results }) => listing<PatientSummary>(results, (one) => `${one.firstName} was born on ${one.dateOfBirth}.`),
    ],
  },
  {
    question: "Who has no e-mail address?",
    rounds: [
      () =>
        call("query_pms_database", { sql: "SELECT FName, LName FROM patient WHERE Email = ''", purpose: "No e-mail" }),
      ({ rows }) => listing<{ FName: string; LName: string }>(rows, ({ FName, LName }) => `${FName} ${LName}`),
    ],
  },
  {
    question: "Who is overdue?",
    rounds: [
      () => call("run_pms_task", { task: "find-overdue" }, "I'm driving your practice software."),
      ({ detail, error }) => ({ says: detail ?? error }),
    ],
  },
  change("Move Mateo's visit to tomorrow at 2:30 pm", "reschedule_appointment", () => ({
    appointment_external_id: "214",
    new_starts_at: `${dayFromToday(1)}T14:30:00`,
  })),
  change("Note that Owen prefers mornings", "append_clinical_note", () => ({
    patient_external_id: "102",
    body: "Prefers morning visits.",
  })),
  change("Text Priya that we run late", "send_sms_now", () => ({
    patient_external_id: "103",
    body: "Hi Priya, this is your dentist's front desk. The visit before yours takes longer than we had thought, and we are sorry to keep you waiting. There is no need to hurry: we are late by 15 minutes.",
  })),
  change("Samuel's mobile is 555-0199", "execute_pms_write", () => ({
    sql: "UPDATE patient SET WirelessPhone = '(418) 555-0199' WHERE PatNum = 106",
    summary: "Set Samuel Okafor's mobile number to (418) 555-0199.",
  })),
  onScreen("Book Peggy a cleaning in a week at 9 am", "Book appointment", () => {
    return `Margaret O'Dell, DOB 1948-01-19; ${dayFromToday(7)}; 9:00 am`;
  }),
  onScreen("Raise the fee schedule by 3%", "Edit fee schedule", () => ""),
];

// The one line that the person sees of each step.
import { isJsonObject, parseJsonObject, textOr } from "../../../shared/json.ts";
import { counted } from "../../../shared/text.ts";
import type { ToolInput } from "../chat/tools.ts";
import { peek } from "../chat/tools.ts";

type Content = Record<string, unknown>;

const COULD_NOT_FINISH = "The on-screen agent couldn't finish.";

export function summarizeToolResult(toolName: string, content: string, input: ToolInput): string {
  const result = parseJsonObject(content);
  // Not having looked is not having found nothing.
  if (result?.coverage === "unavailable") return "Couldn't check that on this connection.";
  return (result && noticeOf(toolName, result, input)) ?? `${toolName.replaceAll("_", " ")} completed.`;
}

function noticeOf(toolName: string, result: Content, input: ToolInput): string | null {
  const { applied, results } = result;
  const count = typeof result.count === "number" ? result.count : Array.isArray(results) ? results.length : 0;
  switch (toolName) {
    case "launch_pms":
      return text(result.detail) || "Opened your practice software.";
    case "search_patients_ext":
      return count ? `Found ${counted(count, "matching patient")}.` : "No matching patients.";
    case "get_patient":
      return patientNotice(result);
    case "get_patient_overview":
      return overviewNotice(result);
    case "list_appointments":
      return `${count ? `Found ${counted(count, "appointment")}` : "No appointments"}${span(result)}.`;
    case "list_recent_notes":
      return `Read the ${text(result.read)}: ${count ? counted(count, "note") : "none"}.`;
    case "run_pms_task":
      return taskNotice(result);
    case "run_pms_workflow":
      return workflowNotice(result, text(input.workflow_name));
    case "append_clinical_note":
      return applied ? "Saved the chart note." : "Note not saved.";
    case "reschedule_appointment":
      return applied ? "Rescheduled the appointment." : "Reschedule not applied.";
    case "send_sms_now":
      return applied ? "Text message sent." : "Text not sent.";
    case "execute_pms_write":
      return applied === true ? null : "Change not applied.";
    case "ask_user":
      if (result.answered && text(result.choice)) return `You chose ${result.choice}.`;
      return text(input.question) ? `Asked you: ${peek(text(input.question))}` : "Asked you a question.";
    default:
      return null;
  }
}

function patientNotice({ found, patient }: Content): string {
  if (!found || !isJsonObject(patient)) return "No matching patient on file.";
  return `Found ${`${text(patient.firstName)} ${text(patient.lastName)}`.trim() || "the patient record"}.`;
}

/** An overview that could not be had comes with an empty sample and its reason, which says more than "0 patients". */
function overviewNotice({ totalCount, sample, reason, partialNote }: Content): string {
  if (typeof totalCount === "number") return `About ${counted(totalCount, "active patient")}.`;
  if (Array.isArray(sample) && !reason) return `Pulled a sample of ${counted(sample.length, "patient")}.`;
  return text(partialNote) || "Checked the patient roster.";
}

function span({ from, to }: Content): string {
  if (!from || !to) return "";
  return from === to ? ` on ${from}` : ` from ${from} to ${to}`;
}

function taskNotice({ success, detail, mode, rowCount }: Content): string {
  if (success === false) return text(detail) || COULD_NOT_FINISH;
  const read = typeof rowCount === "number" ? ` — read ${counted(rowCount, "row")}` : "";
  return `Drove the practice software on screen${mode ? ` (${mode})` : ""}${read}.`;
}

function workflowNotice({ success, handoff, applied, teachable, detail }: Content, name: string): string {
  if (success === true) return `Did it on screen${name && ` — ${name}`}.`;
  if (handoff === true) {
    return "That's clinic configuration — a staff member changes it in the practice software. Nothing was changed.";
  }
  if (applied === false) return "You declined, so nothing was changed.";
  if (teachable === true) return `Got stuck${name && ` on "${name}"`} — you can show it once with Teach on screen.`;
  return text(detail) || COULD_NOT_FINISH;
}

function text(value: unknown): string {
  return textOr(value, "").trim();
}

// Which tool does what.
import { messageOf } from "../../../base/log.ts";
import { seenInput, type ToolInput } from "../../chat/tools.ts";
import { runLaunchPms } from "./onScreen/launch.ts";
import { runRunPmsTask } from "./onScreen/readTask.ts";
import { runRunPmsWorkflow } from "./onScreen/workflow.ts";
import { runListAppointments } from "./reads/appointments.ts";
import { runListRecentNotes } from "./reads/notes.ts";
import { runGetPatient, runGetPatientOverview, runSearchPatientsExt } from "./reads/patients.ts";
import { runExecutePmsWrite, runQueryPmsDatabase } from "./sql.ts";
import type { AskToolContext, AskToolResult, Tool } from "./tool.ts";
import { runAppendClinicalNote } from "./writes/note.ts";
import { runRescheduleAppointment } from "./writes/reschedule.ts";
import { runSendSmsNow } from "./writes/textMessage.ts";

const TOOLS = new Map<string, Tool>([
  ["search_patients_ext", runSearchPatientsExt],
  ["get_patient", runGetPatient],
  ["get_patient_overview", runGetPatientOverview],
  ["list_appointments", runListAppointments],
  ["list_recent_notes", runListRecentNotes],
  ["run_pms_task", runRunPmsTask],
  ["run_pms_workflow", runRunPmsWorkflow],
  ["launch_pms", runLaunchPms],
  ["append_clinical_note", runAppendClinicalNote],
  ["reschedule_appointment", runRescheduleAppointment],
  ["send_sms_now", runSendSmsNow],
  ["query_pms_database", runQueryPmsDatabase],
  ["execute_pms_write", runExecutePmsWrite],
]);

/** Never rejects. */
export async function runAskAnythingTool(name: string, input: ToolInput, ctx: AskToolContext): Promise<AskToolResult> {
  if (name === "ask_user") return { ok: false, error: "ask_user is resolved by the advisor loop" };
  try {
    return (await TOOLS.get(name)?.(seenInput(input), ctx)) ?? { ok: false, error: `unknown tool: ${name}` };
  } catch (error) {
    return { ok: false, error: messageOf(error) };
  }
}

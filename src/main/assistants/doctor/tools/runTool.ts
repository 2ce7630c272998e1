// Which tool does what.
import { isJsonObject } from "../../../../shared/json.ts";
import { adapterRegistry } from "../../../adapters/registry.ts";
import { messageOf } from "../../../base/log.ts";
import { getSettings } from "../../../base/settings.ts";
import { seenInput, type ToolInput } from "../../chat/tools.ts";
import { retryDoctorStep, setRuntimeEnvVar } from "./changes.ts";
import { proposeFix } from "./proposeFix.ts";
import { inspectChartJsonl, readRecentAssistantLog, readRecentCuaLog } from "./records.ts";
import {
  checkProcessRunning,
  countUiaControls,
  getMonitorLayout,
  listVisibleWindows,
  measureCoverage,
} from "./workstation.ts";

/** `content` is JSON, for the model. `applied` says that something was changed, and stays so. */
type ToolResult = { ok: true; content: string; applied: boolean } | { ok: false; error: string };

const READ_TOOLS = new Map<string, (input: ToolInput) => object | Promise<object>>([
  ["list_visible_windows", listVisibleWindows],
  ["count_uia_controls", countUiaControls],
  ["inspect_chart_jsonl", inspectChartJsonl],
  ["read_recent_cua_log", readRecentCuaLog],
  ["check_process_running", checkProcessRunning],
  ["get_monitor_layout", getMonitorLayout],
  ["read_tarnel_settings", getSettings],
  ["list_registered_adapters", () => adapterRegistry.listDescriptors()],
  ["read_recent_assistant_log", readRecentAssistantLog],
  ["probe_uia_coverage", measureCoverage],
]);

/** Each waits for the technician's yes. */
const WRITE_TOOLS = new Map<string, (input: ToolInput, voided: AbortSignal) => Promise<{ applied: boolean }>>([
  ["set_runtime_env_var", setRuntimeEnvVar],
  ["retry_doctor_step", retryDoctorStep],
  ["propose_fix", proposeFix],
]);

/** Never rejects: what a tool throws is its error. `voided` is aborted once the chat that asked is gone. */
export async function runTool(name: string, given: unknown, voided: AbortSignal): Promise<ToolResult> {
  const input = isJsonObject(given) ? seenInput(given) : {};
  try {
    const change = await WRITE_TOOLS.get(name)?.(input, voided);
    const answer = change ?? (await READ_TOOLS.get(name)?.(input));
    if (!answer) return { ok: false, error: `unknown tool: ${name}` };
    return { ok: true, content: JSON.stringify(answer), applied: change?.applied ?? false };
  } catch (error) {
    return { ok: false, error: messageOf(error) };
  }
}

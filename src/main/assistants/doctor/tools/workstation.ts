// The tools that look at the workstation: its windows, processes and displays.
import { screen } from "electron";
import { probeUiaCoverage } from "../../../fleet/recipes/clinicConfig.ts";
import { desktop } from "../../../platform/desktop.ts";
import type { ToolInput } from "../../chat/tools.ts";
import { textOf } from "./input.ts";

const COUNT_CONTROLS = `
$ErrorActionPreference = 'Stop'
Add-Type -AssemblyName UIAutomationClient, UIAutomationTypes
$window = [System.Windows.Automation.AutomationElement]::FromHandle([IntPtr][long]$env:CORVANE_COUNTED_WINDOW)
if ($null -eq $window) { 0 } else {
  $window.FindAll([System.Windows.Automation.TreeScope]::Subtree, [System.Windows.Automation.Condition]::TrueCondition).Count
}
`;

const withoutExe = (name: string) => name.replace(/\.exe$/i, "");

export function listVisibleWindows() {
  if (!desktop().available) throw new Error("the list of windows can't be read on this machine");
  return desktop()
    .enumVisibleTitledWindows()
    .map(({ pid, title, hwnd }) => ({
      pid,
      processName: withoutExe(desktop().processExeName(pid) ?? ""),
      title,
      hwnd,
    }));
}

export async function countUiaControls(input: ToolInput) {
  const hwnd = textOf(input, "hwnd");
  if (!/^\d+$/.test(hwnd)) throw new Error("hwnd must be a decimal integer string");
  const inputs = { CORVANE_COUNTED_WINDOW: hwnd };
  const printed = await desktop().runPowerShell(COUNT_CONTROLS, { inputs, timeoutMs: 15_000 });
  const controlCount = Number.parseInt(printed, 10) || 0;
  return { hwnd, controlCount, interpretation: interpret(controlCount) };
}

export function checkProcessRunning(input: ToolInput) {
  const exeName = textOf(input, "exe_name");
  if (!/^[\w.-]+$/.test(exeName)) throw new Error("exe_name must be alphanumeric (no path separators)");
  const processes = desktop().processes();
  if (!processes) throw new Error("the list of processes can't be read on this machine");
  const wanted = withoutExe(exeName).toLowerCase();
  const count = processes.filter(({ exe }) => withoutExe(exe).toLowerCase() === wanted).length;
  return { exeName, running: count > 0, count };
}

export function getMonitorLayout() {
  const primaryId = screen.getPrimaryDisplay().id;
  const displays = screen.getAllDisplays().map(({ id, label, bounds, workArea, scaleFactor }) => ({
    id,
    label,
    bounds,
    workArea,
    scaleFactor,
    primary: id === primaryId,
  }));
  return { displays };
}

export async function measureCoverage(input: ToolInput) {
  const pmsId = textOf(input, "pms_id");
  if (!/^[a-z0-9_-]{1,64}$/.test(pmsId))
    throw new Error("pms_id must be a short lowercase profile id (e.g. 'opendental')");
  const report = await probeUiaCoverage(pmsId);
  if (report.error) throw new Error(String(report.error));
  return report;
}

function interpret(controlCount: number): string {
  if (controlCount < 5) return "tree-empty (use VLM)";
  return controlCount < 50 ? "sparse (may need VLM fallback)" : "rich (UIA-first OK)";
}

import { z } from "zod";
import type { BrowserWindow, Desktop, RunningProcess } from "./contract.ts";

/** Browsers that show a web PMS, as process names without ".exe". */
export const CHROMIUM_BROWSER_EXES = ["chrome", "msedge", "brave", "vivaldi", "opera", "chromium"];

const script = `
$ErrorActionPreference = 'Stop'
Add-Type -AssemblyName UIAutomationClient, UIAutomationTypes
$browsers = @(Get-Process -Name ($env:CORVANE_BROWSERS -split ',') -ErrorAction SilentlyContinue | ForEach-Object { $_.Id })
$element = [System.Windows.Automation.AutomationElement]
$edits = New-Object System.Windows.Automation.PropertyCondition($element::ControlTypeProperty, [System.Windows.Automation.ControlType]::Edit)
$windows = $element::RootElement.FindAll([System.Windows.Automation.TreeScope]::Children, [System.Windows.Automation.Condition]::TrueCondition)
$found = @(foreach ($window in $windows) {
  try {
    if ($browsers -notcontains $window.Current.ProcessId) { continue }
    $urls = @(foreach ($edit in $window.FindAll([System.Windows.Automation.TreeScope]::Descendants, $edits)) {
      $value = $null
      if ($edit.TryGetCurrentPattern([System.Windows.Automation.ValuePattern]::Pattern, [ref]$value)) { [string]$value.Current.Value }
    })
    @{ hwnd = [string]$window.Current.NativeWindowHandle; title = [string]$window.Current.Name; urls = $urls }
  } catch { } # closed while we looked
})
ConvertTo-Json -InputObject $found -Depth 3 -Compress
`;

const answer = z.array(z.object({ hwnd: z.string(), title: z.string(), urls: z.array(z.string()) }));

/** Only UI Automation can read a browser's address bar, and only PowerShell brings UI Automation along. */
export async function browserWindows({
  processes,
  runPowerShell,
}: Pick<Desktop, "processes" | "runPowerShell">): Promise<BrowserWindow[]> {
  const isBrowser = ({ exe }: RunningProcess) =>
    CHROMIUM_BROWSER_EXES.includes(exe.toLowerCase().replace(/\.exe$/, ""));
  if (processes()?.some(isBrowser) === false) return [];
  try {
    const inputs = { CORVANE_BROWSERS: CHROMIUM_BROWSER_EXES.join() };
    const windows = answer.parse(JSON.parse(await runPowerShell(script, { inputs, timeoutMs: 8000 })));
    return windows.map(({ hwnd, title, urls }) => ({
      hwnd: /^[1-9]\d*$/.test(hwnd) ? hwnd : null,
      title,
      urls: urls.filter((url) => url.trim() !== ""),
    }));
  } catch {
    return [];
  }
}

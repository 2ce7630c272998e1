import { AsyncLocalStorage } from "node:async_hooks";
import { z } from "zod";
import type { WindowHandle } from "./contract.ts";
import { desktop } from "./desktop.ts";

/** Browsers that show a web PMS, as process names without ".exe". */
export const CHROMIUM_BROWSER_EXES = ["chrome", "msedge", "brave", "vivaldi", "opera", "chromium"];

interface BrowserWindow {
  hwnd: WindowHandle;
  title: string;
  /** What stands in the window's edit fields, the address bar among them. */
  urls: string[];
}

const script = `
$ErrorActionPreference = 'Stop'
Add-Type -AssemblyName UIAutomationClient, UIAutomationTypes
$element = [System.Windows.Automation.AutomationElement]
$edits = New-Object System.Windows.Automation.PropertyCondition($element::ControlTypeProperty, [System.Windows.Automation.ControlType]::Edit)
$found = @{}
foreach ($hwnd in $env:CORVANE_BROWSER_WINDOWS -split ',') {
  try {
    $window = $element::FromHandle([IntPtr][long]$hwnd)
    $found[$hwnd] = @(foreach ($edit in $window.FindAll([System.Windows.Automation.TreeScope]::Descendants, $edits)) {
      $value = $null
      if ($edit.TryGetCurrentPattern([System.Windows.Automation.ValuePattern]::Pattern, [ref]$value)) { [string]$value.Current.Value }
    })
  } catch { } # closed while we looked
}
ConvertTo-Json -InputObject $found -Depth 3 -Compress
`;

const answer = z.record(z.string(), z.array(z.string()));

const sharedRead = new AsyncLocalStorage<{ windows?: Promise<BrowserWindow[]> }>();

/** The browsers' windows with their addresses; none on any failure. May take 8 s. */
export function enumerateChromiumBrowserWindows(): Promise<BrowserWindow[]> {
  const read = sharedRead.getStore() ?? {};
  read.windows ??= readAddresses();
  return read.windows;
}

/** Whoever asks for the browsers' windows during this work gets what the first one was told. */
export function withOneBrowserRead<T>(work: () => Promise<T>): Promise<T> {
  return sharedRead.run(sharedRead.getStore() ?? {}, work);
}

/**
 * Only UI Automation can read an address bar, and only PowerShell brings UI Automation along. It is shown the browsers'
 * windows alone: one that hangs would hold it up.
 */
async function readAddresses(): Promise<BrowserWindow[]> {
  const windows = desktop()
    .enumVisibleTitledWindows()
    .filter(({ exe, responding }) => responding && CHROMIUM_BROWSER_EXES.includes(exe?.replace(/\.exe$/, "") ?? ""));
  if (windows.length === 0) return [];
  try {
    const inputs = { CORVANE_BROWSER_WINDOWS: windows.map(({ hwnd }) => hwnd).join() };
    const urls = answer.parse(JSON.parse(await desktop().runPowerShell(script, { inputs, timeoutMs: 8000 })));
    return windows.map(({ hwnd, title }) => ({ hwnd, title, urls: urls[hwnd]?.filter((url) => url.trim()) ?? [] }));
  } catch {
    return [];
  }
}

// Only the practice software's own windows count here: a browser tab or a folder may bear its name.
import { focusWindowByHwnd } from "../../engine/handOff/focus.ts";
import { titledWindowOf } from "../../engine/handOff/pmsWindows.ts";
import { electronMockWindow } from "../../engine/handOff/presence.ts";
import type { TitledWindow } from "../../platform/contract.ts";
import { isProcessRunning } from "../../platform/processes.ts";
import type { PmsLaunchSpec } from "./launchSpecs.ts";

export function isPmsRunning({ processNames, mockTitlePattern }: PmsLaunchSpec): boolean {
  return processNames.some(isProcessRunning) || electronMockWindow(mockTitlePattern) !== undefined;
}

/** There is none while it still loads. */
export function pmsWindow(spec: PmsLaunchSpec): TitledWindow | undefined {
  return titledWindowOf(spec.processNames, spec.focusTitlePattern) ?? electronMockWindow(spec.mockTitlePattern);
}

/** Whether its window is in front afterwards. */
export async function focusPms(spec: PmsLaunchSpec): Promise<boolean> {
  const window = pmsWindow(spec);
  return window !== undefined && (await focusWindowByHwnd(window.hwnd)).ok;
}

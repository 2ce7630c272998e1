import type { TitledWindow } from "../../platform/contract.ts";

let targets: TitledWindow[] = [];

/** Remembers a window that was brought forward for the current run; answers how many there were. */
export function noteFocusTarget(window: TitledWindow): number {
  return targets.push(window);
}

/** The programs whose windows the current run works in. */
export function peekRunFocusTargets(): { pids: number[]; exes: string[] } {
  const exes = targets.flatMap(({ exe }) => (exe ? [exe.toLowerCase()] : []));
  return { pids: [...new Set(targets.map(({ pid }) => pid))], exes: [...new Set(exes)] };
}

export function forgetFocusTargets(): void {
  targets = [];
}

import type { KeyboardPms } from "../../../shared/chrome/overlayState.ts";
import type { ForegroundOwner } from "../../platform/contract.ts";

const KEYBOARD_QUIET_MS = 1500;

export interface DecisionKeyboardFacts {
  /** Why a person is known to be at work elsewhere since the run ended; null when none is. */
  personActed: string | null;
  lastInputAgeMs: number | null;
  foreground: ForegroundOwner | null;
  ownPid: number;
  /** The practice software that the question is about. */
  pms: KeyboardPms | null;
}

/** Whether a question may take the keyboard: never from somebody who is working in another program. */
export function mayTakeDecisionKeyboard(facts: DecisionKeyboardFacts): { take: boolean; why: string } {
  const { personActed, lastInputAgeMs, foreground, ownPid, pms } = facts;
  if (personActed !== null) return { take: false, why: personActed };
  if (lastInputAgeMs === null) return { take: false, why: "input-unknown" };
  if (lastInputAgeMs < KEYBOARD_QUIET_MS) return { take: false, why: "input-recent" };
  if (!foreground) return { take: false, why: "foreground-unknown" };
  if (foreground.pid === ownPid) return { take: true, why: "foreground-ours" };
  const front = exeName(foreground.exe ?? "");
  const isPms = foreground.hwnd === pms?.hwnd || (front && pms?.exes.some((exe) => exeName(exe) === front));
  return isPms ? { take: true, why: "foreground-pms" } : { take: false, why: "foreground-elsewhere" };
}

/** As names of programs are compared: in lower case and without ".exe". */
export function exeName(exe: string): string {
  return exe
    .trim()
    .toLowerCase()
    .replace(/\.exe$/, "");
}

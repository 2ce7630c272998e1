// What the call's card says.

import type { LiveCallCardState, LiveCallCua, LiveCallView } from "../../shared/channels/clinic/automation.ts";
import { clockText } from "../shared/clockText.ts";

export function callClock({ status, startedAtMs, endedAtMs }: LiveCallView, nowMs: number): string {
  const untilMs = (status === "ended" && endedAtMs) || nowMs;
  return clockText(startedAtMs ? Math.max(0, Math.floor((untilMs - startedAtMs) / 1000)) : 0);
}

/** Of the first and the last word. A letter is what a person takes for one: an emoji stays whole. */
export function initialsOf(name: string): string {
  const [first = "", ...others] = name.split(/\s+/);
  const letterOf = (word = "") => new Intl.Segmenter().segment(word).containing(0)?.segment ?? "";
  return (letterOf(first) + letterOf(others.at(-1))).toUpperCase();
}

/** A North American number in its usual form, any other as it came. */
export function phoneText(number: string): string {
  const parts = /^1?(\d{3})(\d{3})(\d{4})$/.exec(number.replace(/\D/g, ""));
  return parts ? `(${parts[1]}) ${parts[2]}-${parts[3]}` : number;
}

interface Strip {
  kind: LiveCallCua["kind"];
  title: string;
  detail?: string;
}

/** A run on screen, or else what the receptionist is doing. */
export function stripOf({ view, cua }: LiveCallCardState): Strip | null {
  if (cua?.kind === "running" && cua.paused) return { ...cua, title: "Paused — you're using this computer" };
  const activity = view.status === "live" && view.activity?.trim();
  return cua ?? (activity ? { kind: "running", title: activity } : null);
}

interface Footer {
  note: string;
  button?: string;
  enabled?: true;
  error?: string;
}

export function footerOf({ status, takeoverState, takeoverConfigured, takeoverError }: LiveCallView): Footer {
  if (status === "ended") return { note: "Call ended — recording and transcript land in Calls." };
  if (takeoverState === "requested") return { note: "Hang tight — setting up the hand-off.", button: "Requesting…" };
  if (takeoverState === "transferring") {
    return { note: "Pick up your take-over phone to speak with the caller.", button: "Ringing your phone…" };
  }
  const button = "Take over call";
  if (!takeoverConfigured) return { note: "Add a take-over number in Receptionist settings to enable this.", button };
  if (takeoverState !== "failed") {
    return { note: "Your AI receptionist is on the line. Take over any time.", button, enabled: true };
  }
  const error = takeoverError?.trim() || "The hand-off didn't go through — try again.";
  return { note: "Your AI receptionist is still on the line.", button, enabled: true, error };
}

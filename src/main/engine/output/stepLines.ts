import { type CuaLane, coerceLane } from "../../../shared/runs/lane.ts";
import { shownText } from "../../../shared/text.ts";
import { taggedObject } from "./taggedLine.ts";

/** The engine begins, names or ends one of its steps. */
export interface StepEvent {
  n: number;
  phase?: "start" | "end";
  /** The step's titles are the engine's own words, not a standard phrase. */
  titles?: "own";
  title?: string;
  summary?: string;
}

export function parseStepEvent(line: string): StepEvent | null {
  const event = taggedObject(line, "[step-event]");
  if (!event || typeof event.n !== "number" || !Number.isFinite(event.n)) return null;
  const phase = event.phase === "start" || event.phase === "end" ? event.phase : undefined;
  const title = shownText(event.title);
  const summary = shownText(event.summary);
  return {
    n: event.n,
    ...(phase && { phase }),
    ...(phase === "start" && event.titles === "own" && { titles: "own" }),
    ...(title && { title }),
    ...(summary && { summary }),
  };
}

/** The sentence that the engine is still thinking, as far as it has come. */
export function parseThoughtDelta(line: string): string | null {
  const delta = taggedObject(line, "[thought-delta]");
  return delta && typeof delta.t === "string" ? shownText(delta.t) : null;
}

export function parseLaneEvent(line: string): CuaLane | null {
  return coerceLane(taggedObject(line, "[lane]"));
}

/** A form field that the engine met, with its choices and the one it took. */
export interface FieldObserved {
  key: string;
  options: string[];
  chosen?: string;
  was?: string;
}

export function parseFieldObserved(line: string): FieldObserved | null {
  const field = taggedObject(line, "[field-observed]");
  const key = shownText(field?.key);
  if (!field || !key || key.length > 48 || !Array.isArray(field.options)) return null;
  const options = field.options
    .map((option) => shownText(option, 120))
    .filter(Boolean)
    .slice(0, 40);
  if (options.length === 0) return null;
  const chosen = shownText(field.chosen, 120);
  const was = shownText(field.was, 120);
  return { key, options, ...(chosen && { chosen }), ...(was && { was }) };
}

/** The preferences that the engine found for this run. */
export function parsePrefsInEffect(line: string): string[] | null {
  return preferenceIds(line, "[prefs] in-effect:");
}

/** The preferences that the engine acted on. */
export function parsePrefsApplied(line: string): string[] | null {
  const ids = preferenceIds(line, "[prefs] applied:");
  return ids?.length === 1 && ids[0]?.toLowerCase() === "none" ? [] : ids;
}

function preferenceIds(line: string, tag: string): string[] | null {
  const text = line.trim();
  if (!text.startsWith(tag)) return null;
  return text
    .slice(tag.length)
    .split(",")
    .map((id) => id.trim())
    .filter((id) => id.length >= 1 && id.length <= 48)
    .slice(0, 12);
}

/** The folder of the engine's own log, from the line that announces it. */
export function extractAgenticLogPath(line: string): string | null {
  return /\[agentic\] run \S+ — logs at (.+)/.exec(line)?.[1]?.trim() || null;
}

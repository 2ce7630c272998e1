// What the recorder saw and the microphone heard, as the feed carries it. Of what is typed it knows only how much.
import type { DemoFeedEvent } from "../../../../shared/channels/clinic/learning.ts";
import { numberIn } from "../../../../shared/json.ts";
import type { NarrationCaption } from "../../../../shared/narration.ts";
import { clampText, type Fields } from "../../engineValues.ts";

const INPUT_KINDS = ["click", "double_click", "type_summary", "key", "window"] as const;
const LABEL_MAX = 48;
const KEY_MAX = 24;
const TRANSCRIPT_MAX = 400;

export type DemoInput = NonNullable<DemoFeedEvent["input"]>;

export function parseDemoEventLine(line: Fields): { seq: number; input: DemoInput } | null {
  const kind = INPUT_KINDS.find((known) => known === line.kind);
  if (line.event !== "demo_event" || !kind) return null;
  const appLabel = clampText(line.app_label, LABEL_MAX);
  const controlType = clampText(line.control_type, LABEL_MAX);
  const key = clampText(line.key, KEY_MAX);
  const typed: Fields = Object(line.type_summary);
  const length = typeof line.type_summary === "object" ? countIn(typed.length) : null;
  const input = {
    kind,
    ...(appLabel && { appLabel }),
    ...(controlType && { controlType }),
    ...(key && { key }),
    ...(length !== null && { typeSummary: { length, kind: clampText(typed.kind, KEY_MAX) || "text" } }),
  };
  return { seq: countIn(line.seq) ?? 0, input };
}

export function clampTranscript(caption: NarrationCaption): NarrationCaption | null {
  const text = clampText(caption.text, TRANSCRIPT_MAX);
  const startMs = numberIn(caption.startMs);
  if (!text) return null;
  return { text, isFinal: caption.isFinal === true, ...(startMs !== null && { startMs: Math.max(0, startMs) }) };
}

function countIn(value: unknown): number | null {
  const count = numberIn(value);
  return count === null ? null : Math.max(0, Math.floor(count));
}

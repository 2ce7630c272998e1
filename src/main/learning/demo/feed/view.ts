// The feed as the teach panel shows it: the last few chips and captions.
import type { DemoFeedEvent } from "../../../../shared/channels/clinic/learning.ts";
import type { TeachView } from "../../../../shared/chrome/overlayState.ts";
import { counted } from "../../../../shared/text.ts";
import type { DemoInput } from "./items.ts";

const DEMO_FEED_VISIBLE_INPUTS = 6;
const DEMO_FEED_VISIBLE_CAPTIONS = 2;

type TeachChip = TeachView["inputs"][number] & { seq: number };

export function buildTeachFeedView(events: DemoFeedEvent[]) {
  const chips = events.flatMap(({ seq, input }) => (input ? inputChip(seq, input) : []));
  const captions = events.flatMap(({ transcript }) => transcript ?? []);
  const finals = captions.filter(({ isFinal }) => isFinal).map(({ text }) => text);
  const last = captions.at(-1);
  return {
    inputs: chips.slice(-DEMO_FEED_VISIBLE_INPUTS),
    captions: { finals: finals.slice(-DEMO_FEED_VISIBLE_CAPTIONS), interim: last && !last.isFinal ? last.text : "" },
    inputCount: chips.length,
  };
}

export function inputChip(seq: number, { kind, controlType, key, appLabel, typeSummary }: DemoInput): TeachChip {
  const control = controlType ? ` · ${titleCase(controlType)}` : "";
  switch (kind) {
    case "click":
      return { seq, icon: "mouse", label: `Click${control}` };
    case "double_click":
      return { seq, icon: "mouse", label: `Double-click${control}` };
    case "type_summary":
      return { seq, icon: "keyboard", label: typedLabel(typeSummary) };
    case "key":
      return { seq, icon: "keyboard", label: keyLabel(key) };
    case "window":
      return { seq, icon: "window", label: appLabel ? `Switched to ${appLabel}` : "Switched window" };
  }
}

function keyLabel(key = "Key"): string {
  if (/^return$/i.test(key)) return "Enter";
  if (/^escape$/i.test(key)) return "Esc";
  if (/^(enter|tab|esc|backspace|delete|space)$/i.test(key)) return titleCase(key.toLowerCase());
  const parts = key.split("+").map((part) => (part.length === 1 ? part.toUpperCase() : titleCase(part)));
  return parts.join("+");
}

function typedLabel(typed: DemoInput["typeSummary"]): string {
  if (!typed) return "Typed";
  const { length, kind } = typed;
  const unit = /^(digits?|number|numeric)$/i.test(kind) ? "digit" : /^words?$/i.test(kind) ? "word" : "character";
  return `Typed ${counted(length, unit)}`;
}

function titleCase(name: string): string {
  const words = name.replace(/[_-]+/g, " ").trim();
  return words.replace(/\b[a-z]/g, (first) => first.toUpperCase());
}

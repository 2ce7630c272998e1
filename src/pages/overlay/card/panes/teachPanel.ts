import type { TeachView } from "../../../../shared/chrome/overlayState.ts";
import { counted } from "../../../../shared/text.ts";
import { clockText } from "../../../shared/clockText.ts";
import { make, setLine, setText } from "../../../shared/dom.ts";
import { byId } from "../../../shared/page.ts";
import { keepCurrent } from "../../moving.ts";

const timeline = byId("steps-wrap");
const panel = byId("teach-panel");
const strip = byId("teach-strip");
const stageMark = byId("teach-stage-mark");
const stageText = byId("teach-stage-text");
const elapsed = byId("teach-elapsed");
const stepCount = byId("teach-steps");
const finalWords = byId("teach-captions-final");
const interimWords = byId("teach-captions-interim");
const noWords = byId("teach-captions-empty");
const inputs = byId("teach-ticker");
const note = byId("teach-note");

const STAGES: Record<TeachView["stage"], [mark: string, words: string]> = {
  listening: ["", "Listening & watching"],
  processing: ["", "Processing your demonstration"],
  learned: ["✓", "Learned — saved as a draft"],
  validated: ["✓✓", "Validated"],
};
const INPUT_ICONS = { mouse: "↖", keyboard: "⌨", window: "↔" };

let shown: TeachView | undefined;

/** Takes the timeline's place while a person shows the agent how it is done. */
export function paintTeachPanel(view: TeachView | undefined): void {
  shown = view;
  panel.hidden = !view;
  timeline.hidden = Boolean(view);
  if (!view) return;

  const stage = view.stage in STAGES ? view.stage : "listening";
  const [mark, words] = STAGES[stage];
  strip.dataset.stage = stage;
  setText(stageMark, mark);
  setText(stageText, view.unheard && stage === "listening" ? "Watching" : words);
  const steps = Math.max(0, view.steps || 0);
  setText(stepCount, `${counted(steps, "step")} captured`);
  paintCaptions(view, stage);
  paintInputs(view);
  setLine(note, view.note);
  paintElapsed();
  keepCurrent(paintElapsed);
}

function paintCaptions(view: TeachView, stage: TeachView["stage"]): void {
  const finals = (view.captions?.finals ?? []).filter((text) => text.trim()).slice(-2);
  const interim = view.captions?.interim?.trim() ?? "";
  setText(finalWords, finals.join(" ") + (finals.length > 0 && interim ? " " : ""));
  setText(interimWords, interim);
  noWords.classList.toggle("unavailable", Boolean(view.unheard || view.captionsUnavailable));
  setText(noWords, finals.length > 0 || interim || stage !== "listening" ? "" : withoutWords(view));
}

function withoutWords({ unheard, captionsUnavailable }: TeachView): string {
  if (unheard) return "No microphone — I'm learning only from what you do on screen.";
  if (captionsUnavailable) return "Live captions unavailable — your narration is still being recorded.";
  return "Start narrating — what you say shows up here.";
}

function paintInputs(view: TeachView): void {
  const latest = (view.inputs ?? []).slice(-6);
  const chips = latest.map((input) => {
    const chip = make("li", input === latest.at(-1) ? "newest" : "", input.label);
    const icon = INPUT_ICONS[input.icon];
    if (icon) chip.prepend(make("span", "", icon), " ");
    return chip;
  });
  inputs.replaceChildren(...chips.filter((_, index) => latest[index]?.label));
}

function paintElapsed(): boolean {
  if (!shown) return false;
  const { startedAtMs, stage } = shown;
  const seconds = Math.max(0, Math.floor((Date.now() - startedAtMs) / 1000));
  setText(elapsed, Number.isFinite(startedAtMs) ? clockText(seconds) : "");
  return stage === "listening";
}

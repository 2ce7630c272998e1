import type { OverlayStep } from "../../../shared/chrome/overlayState.ts";
import { make, setText } from "../../shared/dom.ts";
import { byId } from "../../shared/page.ts";
import { keepCurrent } from "../moving.ts";

const wrap = byId("steps-wrap");
const list = byId("steps");

const expanded = new Set<string>();
let steps: OverlayStep[] = [];
let times = new Map<OverlayStep, HTMLElement>();

export function paintSteps(given: OverlayStep[]): void {
  steps = given;
  for (const id of expanded) if (!steps.some((step) => step.id === id)) expanded.delete(id);
  renderSteps();
  keepCurrent(paintTimes);
}

/** The run is over or waits: no step's time goes on. */
export function stopSteps(): void {
  times = new Map();
}

/** What the running step has thought so far: old lines to unfold, the last ones, and the newest. */
function thoughtsOf(step: OverlayStep): {
  history: string[];
  recent: string[];
  latest: string;
  streaming: boolean;
} {
  const lines = thoughtLines(step);
  const streaming = step.streamingThought?.trim();
  const latest = streaming || lines.pop() || "";
  return { history: lines.slice(0, -2), recent: lines.slice(-2), latest, streaming: Boolean(streaming) };
}

function renderSteps(): void {
  const focused = toggleOf(document.activeElement);
  const active = steps.findLast((step) => step.endedAtMs === undefined);
  times = new Map();
  list.replaceChildren(...steps.map((step) => row(step, step === active)));
  if (focused) list.querySelector<HTMLElement>(`[data-step="${CSS.escape(focused)}"]`)?.focus();
  scrollToNewest();
}

function row(step: OverlayStep, active: boolean): HTMLElement {
  const ended = step.endedAtMs !== undefined;
  const thoughts = active ? thoughtsOf(step) : null;
  const history = thoughts?.history ?? [];
  const open = history.length > 0 && expanded.has(step.id);

  const title = make("span", "step-title", step.title);
  if (step.kind === "rule") title.append(make("span", "quiet", " — your rule"));
  const time = make("span", "step-time", stepTimeText(step, Date.now()));
  if (!ended) times.set(step, time);

  const item = make("li", "step", history.length > 0 ? historyToggle(step.id, open) : mark(step, ended), title, time);
  item.classList.toggle("active", active);
  item.classList.toggle("complete", ended);
  if (open) item.append(make("div", "history", ...history.map((line) => make("p", "", line))));
  if (thoughts) {
    item.append(...thoughts.recent.map((line) => make("p", "recent", line)));
    if (thoughts.latest) item.append(make("p", thoughts.streaming ? "latest streaming" : "latest", thoughts.latest));
  }
  const summary = ended && (step.summary?.trim() || thoughtLines(step).at(-1));
  if (summary) item.append(make("p", "summary", summary));
  return item;
}

function mark(step: OverlayStep, ended: boolean): HTMLElement {
  if (step.kind === "question") return make("span", "step-mark question", "?");
  if (step.kind === "rule") return make("span", "step-mark rule", "·");
  return ended ? make("span", "step-mark good", "✓") : make("span", "step-mark", "○");
}

function historyToggle(id: string, open: boolean): HTMLElement {
  const toggle = make("button", "step-mark toggle");
  toggle.type = "button";
  toggle.dataset.step = id;
  toggle.ariaLabel = "Toggle previous reasoning";
  toggle.ariaExpanded = String(open);
  return toggle;
}

function toggleOf(element: Element | null): string | undefined {
  return element instanceof HTMLElement && list.contains(element) ? element.dataset.step : undefined;
}

function thoughtLines(step: OverlayStep): string[] {
  const lines = step.thoughts?.split("\n") ?? [];
  return lines.map((line) => line.trim()).filter(Boolean);
}

function stepTimeText(step: OverlayStep, nowMs: number): string {
  const { startedAtMs, endedAtMs } = step;
  if (endedAtMs !== undefined) return `${Math.max(1, Math.round((endedAtMs - startedAtMs) / 1000))} sec`;
  return `${Math.max(0, Math.floor((nowMs - startedAtMs) / 1000))} sec`;
}

function paintTimes(): boolean {
  for (const [step, time] of times) setText(time, stepTimeText(step, Date.now()));
  return times.size > 0;
}

function scrollToNewest(): void {
  wrap.scrollTop = wrap.scrollHeight;
}

list.addEventListener("click", ({ target }) => {
  const id = toggleOf(target instanceof Element ? target.closest("button") : null);
  if (id === undefined) return;
  if (!expanded.delete(id)) expanded.add(id);
  renderSteps();
});

new ResizeObserver(scrollToNewest).observe(wrap);

import { maxLineWidth } from "../../../shared/chrome/chromeGeometry.ts";
import type { PaintedOverlayState } from "../../../shared/chrome/overlayState.ts";
import type { ProgressHudView } from "../../../shared/progressHud/progressHud.ts";
import { root } from "../../shared/dom.ts";
import { byId } from "../../shared/page.ts";
import { drawHouse, HOUSE_DEPTH } from "../chrome/house.ts";
import { probeMotion, resetConsoleLines } from "../glass/consoleLines.ts";
import { refreshTabGlass } from "../glass/layGlass.ts";
import { glideToward, lineHeldAfterState, progressLineVisible } from "./rules.ts";
import { opensRun, paintTape, pruneLeftOf, resetTape, runningStep, tapeIsEmpty } from "./tape.ts";

const line = byId("progress-hud");
const ticker = byId("ph-ticker");
const track = byId("ph-track");
const spinner = byId<SVGSVGElement>("ph-spin");
const tab = byId("agent-tab");

const PADDING = 24;
const WORDS_MIN = 140;
const PRUNE_PAST = 64;
const SLOT = 14;

let view: ProgressHudView | null = null;
let held = false;

/** How far the tape is moved left, and how far it goes; the same for how far the spinner stands in from the right end. */
const tape = { at: 0, goal: 0 };
const pull = { at: 0, goal: 0 };
let width = 0;

let frame = 0;
let lastFrameAt = 0;
/** The words have changed since they were measured. */
let stale = false;
/** Nobody sees the line yet: its words stand where they belong at once. */
let unseen = true;

export function paintProgress(next: ProgressHudView | null): void {
  view = next;
  if (next?.visible) held = false;
  if (!next || opensRun(next)) {
    resetTape();
    resetConsoleLines();
    width = 0;
  }
  if (next) paintTape(next, lineShown());
  unseen ||= !lineShown();
  layoutSoon();
  switchLine();
}

export function holdLineAfter(state: PaintedOverlayState): void {
  held = lineHeldAfterState(state, held, lineShown());
  switchLine();
}

function switchLine(): void {
  const shown =
    view !== null &&
    progressLineVisible({
      phase: root.dataset.agent,
      decision: root.dataset.hud === "on",
      visible: view.visible,
      held,
      empty: tapeIsEmpty(),
    });
  if (shown === lineShown()) return;
  root.dataset.progress = shown ? "on" : "off";
  tab.classList.toggle("on", shown);
  refreshTabGlass();
}

function lineShown(): boolean {
  return root.dataset.progress === "on";
}

/** With the next frame, which measures the page anyway. */
function layoutSoon(): void {
  stale = true;
  if (!frame) frame = requestAnimationFrame(draw);
}

function draw(now: number): void {
  if (stale) measure();
  const moving = glide(lastFrameAt ? Math.min(250, now - lastFrameAt) : 16);
  lastFrameAt = moving ? now : 0;
  frame = moving ? requestAnimationFrame(draw) : 0;
}

/** As wide as its words, never narrower again within a run; what doesn't fit scrolls out at the left. */
function measure(): void {
  stale = false;
  prune();
  const words = track.offsetWidth;
  const slot = runningStep()?.slot;
  const slotEnd = slot ? slot.offsetLeft + SLOT : 0;

  const widest = Math.max(WORDS_MIN, Math.floor(maxLineWidth(window.innerWidth) - 2 * PADDING));
  setWidth(Math.min(widest, Math.max(WORDS_MIN, width, words)));
  const scrolls = words > widest;
  tape.goal = scrolls ? words - width : (words - width) / 2;
  pull.goal = slot ? Math.max(0, width - (slotEnd - tape.goal)) : 0;
  // A tape that scrolls never goes back: its words would be read twice.
  if (scrolls && !unseen) tape.goal = Math.max(tape.goal, tape.at);

  line.classList.toggle("scrolls", scrolls);
  line.classList.toggle("spins", slot !== undefined);
  line.classList.toggle("running", view?.paused === false);
  probeMotion();
}

function setWidth(next: number): void {
  if (next === width) return;
  width = next;
  line.style.width = `${width + 2 * PADDING}px`;
  drawHouse(tab, width + 2 * PADDING, -HOUSE_DEPTH);
  refreshTabGlass();
}

/** Moves the words and the spinner on, and answers whether either has further to go. */
function glide(elapsedMs: number): boolean {
  for (const part of [tape, pull]) {
    const near = unseen || Math.abs(part.goal - part.at) < 0.4;
    part.at = near ? part.goal : glideToward(part.at, part.goal, elapsedMs);
  }
  unseen = false;
  place();
  return tape.at !== tape.goal || pull.at !== pull.goal;
}

/** The words in sight stay where they are. */
function prune(): void {
  if (tape.at >= PRUNE_PAST) tape.at -= pruneLeftOf(tape.at - PRUNE_PAST);
}

function place(): void {
  const inset = Math.round(pull.at * 2) / 2;
  track.style.translate = `${-tape.at.toFixed(2)}px`;
  spinner.style.translate = `${-inset}px`;
  ticker.style.setProperty("--cut", runningStep() ? `${Math.ceil(inset + SLOT + 1)}px` : "0px");
}

window.addEventListener("resize", layoutSoon);

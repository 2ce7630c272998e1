// What the page tells of its own picture on its console, where the program reads it for the run's journal.

import { type PageBlankLane, pageBlankLine } from "../../../shared/chrome/blankFrame.ts";
import { clamp } from "../../../shared/clamp.ts";
import { root } from "../../shared/dom.ts";
import { byId } from "../../shared/page.ts";
import { pause } from "../../shared/timing.ts";
import { frameInUse, held, placeOf } from "./frames.ts";

const BLANK_BATCH_MS = 1000;
const GLASS_STABLE_MS = 1500;
const GLASS_LINES_MAX = 4;
const MOTION_DELAY_MS = 1200;
const MOTION_WINDOW_MS = 250;

const notch = byId("agent-notch");
const tab = byId("agent-tab");
const line = byId("progress-hud");
const spinner = byId<SVGSVGElement>("ph-spin");

const blanks = new Map<PageBlankLane, number>();
/**
 * top and bottom hold what was last told, and armed the news that is waiting for its timer.
 */
const freshLog = () => ({ lines: 0, top: "off", bottom: "off", armed: null as string | null });
let glassLog = freshLog();
let glassTimer: ReturnType<typeof setTimeout> | undefined;
let motion: "untold" | "probing" | "told" = "untold";

export function countBlank(lane: PageBlankLane): void {
  // The first blank of a batch starts the timer, and those that follow within the second only
  // raise the counts. Clearing the map lets the next blank start a new batch.
  if (blanks.size === 0) {
    setTimeout(() => {
      for (const [each, n] of blanks) console.info(pageBlankLine(each, n));
      blanks.clear();
    }, BLANK_BATCH_MS);
  }
  blanks.set(lane, (blanks.get(lane) ?? 0) + 1);
}

/** Tells what lies under notch and tab once that has stayed the same for a while. */
export function noteGlassLine(): void {
  const news = glassNews();
  const key = news && `${news.top}|${news.bottom}`;
  // The same news again leaves the running timer alone, so repeated calls can't put the line off
  // for ever. When both are null, there is nothing to tell and nothing to cancel.
  if (key === glassLog.armed) return;
  clearTimeout(glassTimer);
  // If the glass goes back to what was last told, the key is null: the waiting line has been
  // cancelled and none takes its place.
  glassLog.armed = key;
  if (!news) return;
  glassTimer = setTimeout(() => {
    // What has been told becomes the measure for later news, and the line counts towards the
    // limit.
    glassLog = { ...news, lines: glassLog.lines + 1, armed: null };
    console.info(glassLine());
  }, GLASS_STABLE_MS);
}

/** Once a run: whether the spinner really turns on this workstation, and how smoothly. */
export async function probeMotion(): Promise<void> {
  if (motion !== "untold" || !spinnerShouldTurn()) return;
  motion = "probing";
  await pause(MOTION_DELAY_MS);
  // The spinner is checked before and after measuring, because it may stop during either wait. A
  // measurement cut short is thrown away, and a later call may try again.
  const measured = spinnerShouldTurn() && (await measureMotion());
  motion = measured && spinnerShouldTurn() ? "told" : "untold";
  if (motion === "told") console.info(measured);
}

/** Another run begins on the same page. */
export function resetConsoleLines(): void {
  clearTimeout(glassTimer);
  glassLog = freshLog();
  // A probe still under way keeps its mark, so that a second one can't start beside it.
  if (motion === "told") motion = "untold";
}

/** A piece that only goes off is no news. */
function glassNews(): { top: string; bottom: string } | null {
  if (!root.classList.contains("agent-mode") || glassLog.lines >= GLASS_LINES_MAX) return null;
  const now = glassNow();
  // A piece that is off keeps its last told value. After "frame" has been told, going off and
  // coming back as "frame" is no news, but coming back as "seed" is.
  const [top, bottom] = [
    now.top === "off" ? glassLog.top : now.top,
    now.bottom === "off" ? glassLog.bottom : now.bottom,
  ];
  return top === glassLog.top && bottom === glassLog.bottom ? null : { top, bottom };
}

function glassNow(): { top: string; bottom: string } {
  // What is hidden comes first, then glass that isn't ready; only ready glass is told apart by the
  // frame behind it.
  const under = (piece: HTMLElement, glass: string | undefined) =>
    !piece.classList.contains("on") ? "off" : glass !== "ready" ? "frost" : frameInUse()?.seed ? "seed" : "frame";
  return { top: under(notch, root.dataset.notchbd), bottom: under(tab, root.dataset.tabbd) };
}

function glassLine(): string {
  const whole = (value: number) => clamp(Math.round(value), -99_999, 99_999);
  // Read afresh rather than taken from the news, so a piece that is off now is written as off,
  // although the log keeps its earlier value.
  const { top, bottom } = glassNow();
  const frame = frameInUse();
  const at = frame && placeOf(frame);
  const place = at ? `${whole(at.x)},${whole(at.y)},${whole(at.width)}x${whole(at.height)}` : "none";
  const hud = root.dataset.backdrop === "ready" ? "frame" : "off";
  return `[hud] glass top=${top} bottom=${bottom} hud=${hud} frame=${place} view=${window.innerWidth}x${window.innerHeight}`;
}

function spinnerShouldTurn(): boolean {
  const { progress, agent, firstPaint } = root.dataset;
  return progress === "on" && agent === "working" && firstPaint === undefined && line.matches(".spins.running");
}

async function measureMotion(): Promise<string> {
  const turn = () => getComputedStyle(spinner).rotate;
  // The angle is compared with the one at the end of the window: if they are equal, the spinner is
  // written down as still.
  const [before, startedAt] = [turn(), performance.now()];
  let frames = 0;
  let counting = true;
  const count = () => {
    frames += 1;
    if (counting) requestAnimationFrame(count);
  };
  requestAnimationFrame(count);
  // By a timer: a page that draws no frames is what this is to find out.
  await pause(MOTION_WINDOW_MS);
  counting = false;
  // Uses the time that really passed, since the timer may fire late: 15 frames in 250 ms make 60,
  // but in 500 ms only 30. The lower bound of 1 ms avoids dividing by zero.
  const fps = Math.min(999, Math.round((frames * 1000) / Math.max(1, performance.now() - startedAt)));
  const wish = matchMedia("(prefers-reduced-motion: reduce)").matches ? "reduced" : "full";
  // Taken from the glass mode in use, not measured: "blur" counts as on, no mode yet as unknown,
  // and anything else as off.
  const gpu = held.mode === null ? "unknown" : held.mode === "blur" ? "on" : "off";
  return `[hud] motion=${wish} spin=${turn() === before ? "still" : "turning"} gpu=${gpu} fps=${fps} vis=${document.visibilityState}`;
}

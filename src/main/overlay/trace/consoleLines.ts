/*
 * Picks the status lines out of what the overlay's page prints on its console and passes them on
 * to the trace, the journal index and the diagnostics. Glass reports are traced at once, with the
 * window's measured position added. The first motion report of a generation goes to an open run
 * journal, or else waits in `motion` until a run begins or the time limit sends it to the index.
 * Both kinds are rationed by overlay generation, so a new owner may report afresh.
 */
import { type BrowserWindow, type Rectangle, screen } from "electron";
import { PAGE_BLANK_LINE } from "../../../shared/chrome/blankFrame.ts";
import { log } from "../../base/log.ts";
import { lastScreenRun } from "../../engine/run/runTrace.ts";
import { nativeHandleString } from "../../platform/ownWindow.ts";
import { appendJournalIndexRow } from "../../watchtower/journal/journalIndex.ts";
import { currentOverlayGeneration } from "../current.ts";
import { latestEngineFrameRect } from "../glass/engineFrames.ts";
import { noteBlankBackdrop } from "../glass/pictures.ts";
import { physicalBounds } from "../window/bounds.ts";
import { zOrderNow } from "../window/stacking/zOrder.ts";
import { noteHudMotion } from "./hudDiagnostics.ts";
import { hudTrace, runJournalNow } from "./hudTrace.ts";

const HUD_MOTION_WAIT_MS = 60_000;
const HUD_GLASS_LINES_MAX = 4;

/**
 * Group 1 leaves out "[hud] ", because `hudTrace` puts the tag back in front.
 */
const HUD_MOTION_LINE =
  /^\[hud\] (motion=(?:reduced|full) spin=(?:turning|still) gpu=(?:on|off|unknown) fps=\d{1,3} vis=(?:visible|hidden))$/;

/**
 * At most five digits a number, and a sign only on the position: "-5,0,1920x1080" fits, a width of
 * 192000 does not.
 */
const RECT = String.raw`-?\d{1,5},-?\d{1,5},\d{1,5}x\d{1,5}`;
const GLASS = "(?:frame|seed|frost|none|off)";
const HUD_GLASS_LINE = new RegExp(
  String.raw`^\[hud\] (glass top=${GLASS} bottom=${GLASS} hud=(?:frame|off) frame=(?:none|${RECT}) view=\d{1,5}x\d{1,5})$`,
);

let glassNoted = { generation: -1, count: 0 };
let motionNoted = -1;

/** The page's first word on its motion, until a run takes it into its journal. */
interface WaitingMotion {
  generation: number;
  message: string;
  timer: NodeJS.Timeout;
}
let motion: WaitingMotion | null = null;

/** The overlay's page tells of its picture on its console. Anything else it prints there is left alone. */
export function noteOverlayConsoleLine(window: BrowserWindow, message: string): void {
  // Measured before the trim, so blanks around the line count too.
  if (message.length > 160) return;
  const line = message.trim();
  const glass = HUD_GLASS_LINE.exec(line)?.[1];
  if (glass) noteGlass(window, glass);
  const blank = PAGE_BLANK_LINE.exec(line)?.[2];
  if (blank) noteBlankBackdrop("page", Number(blank));
  const moves = HUD_MOTION_LINE.exec(line)?.[1];
  if (moves) noteMotion(moves);
}

/** A run begins: the page's word on its motion belongs into its journal. */
export function flushHudMotionToRun(): void {
  // A word from an earlier owner's page does not belong to this run and goes to the index instead.
  if (motion && motion.generation === currentOverlayGeneration()) hudTrace("hud", takeMotion(motion));
  else flushHudMotionFallback();
}

/** No run came for it: the journal's index keeps it. */
export function flushHudMotionFallback(): void {
  if (!motion) return;
  const event = takeMotion(motion);
  log("hud", event);
  // Reduces the id to the characters allowed here: "Run_1 A" becomes "run_1a". If nothing is left,
  // the row stores null.
  const runId = lastScreenRun()
    ?.toLowerCase()
    .replace(/[^a-z0-9._:-]/g, "")
    .slice(0, 80);
  appendJournalIndexRow({ kind: "hud", ts: new Date().toISOString(), runId: runId || null, tag: "hud", event });
}

function noteGlass(window: BrowserWindow, message: string): void {
  const generation = currentOverlayGeneration();
  if (glassNoted.generation !== generation) glassNoted = { generation, count: 0 };
  if (glassNoted.count >= HUD_GLASS_LINES_MAX) return;
  glassNoted.count += 1;
  hudTrace("hud", message + glassFacts(window));
}

function noteMotion(message: string): void {
  // Noted before the check on the generation, so the diagnostics follow every report although only
  // the first is traced.
  noteHudMotion(message.startsWith("motion=reduced ") ? "reduced" : "full");
  const generation = currentOverlayGeneration();
  if (motionNoted === generation) return;
  motionNoted = generation;
  // An earlier generation's word may still be waiting. Overwriting it would lose it, and its old
  // timer would then send the new word to the index too early.
  flushHudMotionFallback();
  // The waiting timer is unreferenced, so it does not keep the process alive by itself.
  if (runJournalNow()) hudTrace("hud", message);
  else motion = { generation, message, timer: setTimeout(flushHudMotionFallback, HUD_MOTION_WAIT_MS).unref() };
}

function takeMotion({ message, timer }: WaitingMotion): string {
  // Left running, this timer could later flush a different word that has begun to wait since.
  clearTimeout(timer);
  motion = null;
  return message;
}

/** Where the window really lies, beside what its page says of itself. */
function glassFacts(window: BrowserWindow): string {
  const bounds = window.getBounds();
  const display = screen.getDisplayMatching(bounds);
  const frame = latestEngineFrameRect();
  // The stacking query gets physical bounds, whereas `win`, `display` and `work` are printed in
  // Electron's device-independent pixels.
  const { taskbar } = zOrderNow(nativeHandleString(window), physicalBounds(window));
  return ` win=${text(bounds)} display=${text(display.bounds)} work=${text(display.workArea)} scale=${display.scaleFactor.toFixed(2)} frame-phys=${frame ? text(frame) : "none"} taskbar=${taskbar}`;
}

function text({ x, y, width, height }: Rectangle): string {
  return `${Math.round(x)},${Math.round(y)},${Math.round(width)}x${Math.round(height)}`;
}

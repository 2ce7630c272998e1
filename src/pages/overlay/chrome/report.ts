/*
 * Measures the glow, island, progress tab and card from the root's marks and the page's own boxes,
 * and sends their rectangles when the list has changed. The stored map carries pieces from one
 * report to the next, so that a piece which has gone stays in the list until its fade is over.
 * While such a piece is left, report sets its own timer to come back and remove it. The marks are
 * read when the timer fires, so changes made in the same task are all seen together.
 */
import { CHROME_FLOOR_GLOW_PX, maxLineWidth, type Rect } from "../../../shared/chrome/chromeGeometry.ts";
import { root } from "../../shared/dom.ts";
import { byId } from "../../shared/page.ts";
import { tarnel } from "../../shared/tarnel.ts";
import { faceWidthOf, glassExtent, HOUSE_DEPTH, shoulderWidth } from "./house.ts";

const island = byId("agent-island");
const notch = byId("agent-notch");
const card = byId("card");

const HOUSE_MARGIN = 22;
const HUD_MARGIN = 162;
/** What has gone still fades for a moment. */
const LINGER_MS = { glow: 1600, island: 600, tab: 600, hud: 600 };
type Piece = keyof typeof LINGER_MS;

/**
 * An endless endsAtMs means that the piece is still painted; a finite one is when its fade is
 * over.
 */
const stored = new Map<Piece, { rects: Rect[]; endsAtMs: number }>();
let timer: ReturnType<typeof setTimeout> | undefined;
let lastSent = "";

/**
 * Tells the program where the page covers the screen, so that it can tell its own chrome from the practice software in a
 * picture of the screen. However many pieces change at once, one report goes out.
 */
export function reportChrome(): void {
  if (!tarnel.overlayChromeRects) return;
  // This may also cancel a wait for a fading piece. Nothing is lost, as the next report works that
  // wait out again.
  clearTimeout(timer);
  timer = setTimeout(report, 0);
}

function report(): void {
  const now = Date.now();
  const painted = paintedPieces();
  for (const [piece, rects] of painted) stored.set(piece, { rects, endsAtMs: Number.POSITIVE_INFINITY });
  for (const [piece, entry] of stored) {
    if (painted.has(piece)) continue;
    // The smaller value keeps the first deadline, so later reports can't prolong a fade: a card
    // gone at 1000 ends at 1600, even if another report runs at 1300.
    entry.endsAtMs = Math.min(entry.endsAtMs, now + LINGER_MS[piece]);
    if (entry.endsAtMs <= now) stored.delete(piece);
  }
  // With nothing stored this is Infinity, as it is when everything is still painted, and no timer
  // is set. The 10 ms added below put the next report past the deadline.
  const nextEnd = Math.min(...[...stored.values()].map((entry) => entry.endsAtMs));
  if (Number.isFinite(nextEnd)) timer = setTimeout(report, nextEnd - now + 10);

  const rects = [...stored.values()].flatMap((entry) => entry.rects);
  const text = JSON.stringify(rects);
  if (text === lastSent) return;
  lastSent = text;
  tarnel.overlayChromeRects?.(rects);
}

function paintedPieces(): Map<Piece, Rect[]> {
  const pieces = new Map<Piece, Rect[]>();
  // Without agent mode nothing counts as painted, so whatever was stored starts to fade.
  if (!root.classList.contains("agent-mode")) return pieces;
  const [width, height] = [window.innerWidth, window.innerHeight];
  const centre = width / 2;
  // Parts outside the window, or thinner than a pixel, are dropped. The piece is still entered,
  // even with an empty list, and so counts as painted.
  const add = (piece: Piece, ...sides: [left: number, top: number, right: number, bottom: number][]) => {
    pieces.set(
      piece,
      sides.map((side) => insideWindow(...side)).filter((rect) => rect.width >= 1 && rect.height >= 1),
    );
  };

  if (["working", "paused", "waiting"].includes(root.dataset.agent ?? "")) {
    const glow = CHROME_FLOOR_GLOW_PX;
    add(
      "glow",
      [0, 0, width, glow],
      [0, height - glow, width, height],
      [0, 0, glow, height],
      [width - glow, 0, width, height],
    );
    if (island.classList.contains("on")) {
      const { reach, depth } = houseExtent(faceWidthOf(notch) ?? 0, root.dataset.notchbd);
      add("island", [centre - reach, 0, centre + reach, depth]);
    }
  }
  if (root.dataset.progress === "on") {
    // As wide as the line may yet grow, so that its growing needs no report.
    const { reach, depth } = houseExtent(maxLineWidth(width), root.dataset.tabbd);
    add("tab", [centre - reach, height - depth, centre + reach, height]);
  }
  if (root.dataset.hud === "on") {
    const box = card.getBoundingClientRect();
    add("hud", [box.left - HUD_MARGIN, box.top - HUD_MARGIN, box.right + HUD_MARGIN, box.bottom + HUD_MARGIN]);
  }
  return pieces;
}

function houseExtent(faceWidth: number, glass: string | undefined): { reach: number; depth: number } {
  // Ready glass reaches further than the bare shape: a face 300 wide gives a reach of 150 + 40 +
  // 187 + 32 = 409 with it, and 150 + 89 + 22 = 261 without.
  if (glass === "ready") return glassExtent(faceWidth);
  return { reach: faceWidth / 2 + shoulderWidth(HOUSE_DEPTH) + HOUSE_MARGIN, depth: HOUSE_DEPTH + HOUSE_MARGIN };
}

function insideWindow(left: number, top: number, right: number, bottom: number): Rect {
  // Rounds outwards, so that a partly covered pixel counts as covered: from 10.6 to 20.2 becomes x
  // 10 and width 11.
  const [x, y] = [Math.max(0, Math.floor(left)), Math.max(0, Math.floor(top))];
  return {
    x,
    y,
    width: Math.min(window.innerWidth, Math.ceil(right)) - x,
    height: Math.min(window.innerHeight, Math.ceil(bottom)) - y,
  };
}

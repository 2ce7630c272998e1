// Lays the frame that is held under the notch, the tab and the decision, and says in the root which glass is ready.
import { type Rect, rectCovers } from "../../../shared/chrome/chromeGeometry.ts";
import type { GlassMode } from "../../../shared/chrome/overlayState.ts";
import { root } from "../../shared/dom.ts";
import { byId } from "../../shared/page.ts";
import { faceWidthOf, glassExtent } from "../chrome/house.ts";
import { reportChrome } from "../chrome/report.ts";
import { noteGlassLine } from "./consoleLines.ts";
import { blurCopies, filledFrame } from "./copies.ts";
import { type BackdropFrame, frameInUse, held, placeOf, windowSize } from "./frames.ts";
import { forgetHudGlass, sampleHudGlass } from "./sampler.ts";

const card = byId("card");
const hud = { piece: byId("hud-backdrop"), glass: byId("hud-rings") };
const notch = { piece: byId("agent-notch"), glass: byId("notch-glass"), mark: "notchbd" };
const tab = { piece: byId("agent-tab"), glass: byId("tab-glass"), mark: "tabbd" };

/** What each glass was last given: a picture is too long to be written again for nothing. */
const laid = new Map<HTMLElement, unknown>();

export function applyGlassMode(mode: GlassMode | undefined): void {
  if ((mode !== "frost" && mode !== "blur") || mode === held.mode) return;
  held.mode = mode;
  mark("glass", mode === "frost" && mode);
  refreshGlass();
}

export function refreshGlass(): void {
  refreshTabGlass();
  refreshHudBackdrop();
  refreshNotchGlass();
}

export function refreshNotchGlass(): void {
  refreshHouse(notch, () => 0);
}

export function refreshTabGlass(): void {
  refreshHouse(tab, (depth) => window.innerHeight - depth);
}

/** Its frosted ground shows until a picture reaches under all of its glass. */
function refreshHouse({ piece, glass, mark: name }: typeof notch, topOf: (depth: number) => number): void {
  const [inUse, faceWidth] = [frameInUse(), faceWidthOf(piece)];
  const frame = inUse && faceWidth && piece.classList.contains("on") ? filledFrame(inUse) : null;
  const { reach, depth } = glassExtent(faceWidth ?? 0);
  const width = Math.min(windowSize().width, 2 * reach);
  const extent = { x: (windowSize().width - width) / 2, y: topOf(depth), width, height: depth };
  lay(glass, frame);
  mark(name, frame !== null && rectCovers(placeOf(frame), extent, 1) && "ready");
  reportChrome();
  noteGlassLine();
}

function refreshHudBackdrop(): void {
  const shown = root.dataset.hud === "on";
  const inUse = shown ? frameInUse() : null;
  // The seed is too coarse to stand behind words.
  const frame = inUse?.seed ? null : inUse;
  if (shown) placeHud();
  if (!frame) forgetHudGlass();
  const sample = frame && sampleHudGlass(frame, card);
  lay(hud.glass, frame);
  hud.piece.style.setProperty("--hud-lift", sample ? String(sample.lift) : "");
  mark("hudGround", sample?.ground ?? false);
  mark("backdrop", frame !== null && "ready");
}

function placeHud(): void {
  setPlace(hud.piece, "--hud", card.getBoundingClientRect(), Math.round);
}

function lay(glass: HTMLElement, frame: BackdropFrame | null): void {
  if (frame) setPlace(glass, "--bd", placeOf(frame));
  const copies = frame && held.mode === "frost" ? blurCopies(frame) : null;
  if (laid.get(glass) === (copies ?? frame)) return;
  laid.set(glass, copies ?? frame);
  const setPicture = (name: string, url: string | undefined) =>
    glass.style.setProperty(name, url ? `url("${url}")` : "");
  setPicture("--backdrop", copies ? undefined : frame?.url);
  setPicture("--backdrop-soft", copies?.soft);
  setPicture("--backdrop-strong", copies?.strong);
}

function setPlace(
  element: HTMLElement,
  prefix: string,
  { x, y, width, height }: Rect,
  round = (px: number) => px,
): void {
  for (const [side, px] of Object.entries({ x, y, w: width, h: height })) {
    element.style.setProperty(`${prefix}-${side}`, `${round(px)}px`);
  }
}

function mark(name: string, value: string | false): void {
  if (!value) delete root.dataset[name];
  else if (root.dataset[name] !== value) root.dataset[name] = value;
}

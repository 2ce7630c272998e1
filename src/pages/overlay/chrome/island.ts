/*
 * Paints the notch at the top of the display: words, an optional clock and an optional button.
 * paintIsland keeps the state in shownState, and paintWords works the line out again from it, so
 * that a clock can move on without a new state. Each new text may change the width, and sizeIsland
 * then redraws the notch's shape round it. A click on the button ends the recording or cancels the
 * automation, depending on the state shown at that moment.
 */
import type { PaintedOverlayState } from "../../../shared/chrome/overlayState.ts";
import { offer, setText } from "../../shared/dom.ts";
import { byId } from "../../shared/page.ts";
import { tarnel, tell } from "../../shared/tarnel.ts";
import { refreshNotchGlass } from "../glass/layGlass.ts";
import { keepCurrent } from "../moving.ts";
import { drawHouse, HOUSE_DEPTH } from "./house.ts";
import { type IslandLine, islandLine } from "./islandLine.ts";

const notch = byId("agent-notch");
const island = byId("agent-island");
const inner = byId("island-inner");
const words = byId("island-words");
const clock = byId("island-clock");
const separator = byId("island-sep");
const button = byId<HTMLButtonElement>("island-cancel");

/** The notch's face reaches this far past the words' own ground on each side. */
const SIDE_ROOM = 6;

let shownState: PaintedOverlayState | null = null;
let shownLine = "";
let faceWidth = 0;

/** Null takes the island away, its last words with it. */
export function paintIsland(state: PaintedOverlayState | null): void {
  const line = state && islandLine(state, Date.now());
  shownState = line && state;
  if (!line) {
    shownLine = "";
    showIsland(false);
    return;
  }
  // A disabled button means that a click has changed its label, so even an unchanged line is
  // painted again then.
  if (JSON.stringify(line) === shownLine && !button.disabled) return;
  island.dataset.icon = line.icon;
  words.classList.toggle("shimmer", line.shimmer === true);
  offer(button, line.button !== undefined, line.button);
  separator.hidden = button.hidden;
  keepCurrent(paintWords);
  sizeIsland();
  // The state is read when the frame comes, not now: if a null arrives in between, the island
  // stays hidden.
  requestAnimationFrame(() => showIsland(shownState !== null));
}

export function isOverIslandButton(x: number, y: number): boolean {
  if (!shownState || button.hidden) return false;
  // The second click of a double click on "End" isn't for the program below.
  if (button.disabled && shownState.kind !== "recording") return false;
  const box = button.getBoundingClientRect();
  return x >= box.left && x <= box.right && y >= box.top && y <= box.bottom;
}

function showIsland(shown: boolean): void {
  if (island.classList.contains("on") === shown) return;
  island.classList.toggle("on", shown);
  notch.classList.toggle("on", shown);
  refreshNotchGlass();
}

function paintWords(): boolean {
  const line: IslandLine | null = shownState && islandLine(shownState, Date.now());
  if (!line) return false;
  shownLine = JSON.stringify(line);
  setText(words, line.words);
  setText(clock, line.clock ?? "");
  sizeIsland();
  // True as long as the line has a clock, which is what needs painting again as time passes.
  return Boolean(line.clock);
}

function sizeIsland(): void {
  // Rounded up to whole pixels, so tiny changes draw nothing new: words 200.3 wide give 201 + 12 =
  // 213.
  const width = Math.ceil(inner.getBoundingClientRect().width) + 2 * SIDE_ROOM;
  if (width === faceWidth) return;
  faceWidth = width;
  drawHouse(notch, width, HOUSE_DEPTH);
  refreshNotchGlass();
}

function relabel(label: string): void {
  setText(button, label);
  sizeIsland();
}

button.addEventListener("click", async () => {
  button.disabled = true;
  if (shownState?.kind !== "recording") {
    relabel("Cancelling");
    tell(tarnel.cancelAutomation?.());
    return;
  }
  relabel("Ending…");
  try {
    await tarnel.scribeHudEnd?.();
  } catch {
    // The recording goes on after a failed call, so the button must work again. After a successful
    // one it stays disabled here, which stops a second request.
    button.disabled = false;
    relabel("End");
  }
});

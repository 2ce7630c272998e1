import { isOver, startDrag } from "../shared/cardPointer.ts";
import { root } from "../shared/dom.ts";
import { byId } from "../shared/page.ts";
import { tarnel, tell } from "../shared/tarnel.ts";
import { card } from "./card/panes/panes.ts";
import { isOverIslandButton } from "./chrome/island.ts";

const islandButton = byId("island-cancel");

/** Where the pointer was last seen: while it rests, nothing tells. */
let pointer = { x: -1, y: -1 };

/**
 * Clicks go through the window to the practice software except while the page says that the pointer is over something
 * of its own.
 */
export function watchPointer(): void {
  window.addEventListener("pointermove", ({ clientX: x, clientY: y }) => {
    pointer = { x, y };
    islandButton.classList.toggle("hovered", isAgentMode() && isOverIslandButton(x, y));
    setHovered(isOverOwnControls());
  });
  window.addEventListener("blur", () => setHovered(false));
  card.addEventListener("pointerdown", (event) => {
    if (!isAgentMode()) startDrag(card, event, "button, input, #steps-wrap");
  });
}

/**
 * What went away under a resting pointer must not keep the person's next click. What came there waits for a move: nobody
 * has aimed at it yet.
 */
export function releaseWhatIsGone(): void {
  if (card.classList.contains("hovered")) setHovered(isOverOwnControls());
}

function isOverOwnControls(): boolean {
  const { x, y } = pointer;
  if (isAgentMode() && isOverIslandButton(x, y)) return true;
  if (isAgentMode() && root.dataset.hud !== "on") return false;
  return isOver(card, pointer);
}

function setHovered(hovered: boolean): void {
  if (hovered === card.classList.contains("hovered")) return;
  card.classList.toggle("hovered", hovered);
  tell(tarnel.setOverlayMouseInteractive?.(hovered));
}

function isAgentMode(): boolean {
  return root.classList.contains("agent-mode");
}

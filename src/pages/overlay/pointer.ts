import { byId } from "../shared/page.ts";
import { card } from "./card/panes.ts";
import { isOverIslandButton } from "./chrome/island.ts";
import { root } from "./dom.ts";
import { tarnel, tell } from "./tarnel.ts";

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
  card.addEventListener("pointerdown", startDrag);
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
  const box = card.getBoundingClientRect();
  return x >= box.left && x <= box.right && y >= box.top && y <= box.bottom;
}

function setHovered(hovered: boolean): void {
  if (hovered === card.classList.contains("hovered")) return;
  card.classList.toggle("hovered", hovered);
  tell(tarnel.setOverlayMouseInteractive?.(hovered));
}

function isAgentMode(): boolean {
  return root.classList.contains("agent-mode");
}

function startDrag(event: PointerEvent): void {
  const onControl = event.target instanceof Element && event.target.closest("button, input, #steps-wrap");
  if (event.button !== 0 || isAgentMode() || onControl) return;
  event.preventDefault();
  card.setPointerCapture(event.pointerId);
  card.classList.add("dragging");
  tell(tarnel.startOverlayDrag?.());

  const drag = new AbortController();
  const end = () => {
    drag.abort();
    card.classList.remove("dragging");
    tell(tarnel.endOverlayDrag?.());
  };
  card.addEventListener("lostpointercapture", end, { signal: drag.signal });
  window.addEventListener("blur", end, { signal: drag.signal });
}

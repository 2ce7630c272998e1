import { byId } from "../shared/page.ts";
import { card } from "./card/panes.ts";
import { isOverIslandButton } from "./chrome/island.ts";
import { root } from "./dom.ts";
import { tarnel, tell } from "./tarnel.ts";

const islandButton = byId("island-cancel");

/**
 * Clicks go through the window to the practice software except while the page says that the pointer is over something
 * of its own.
 */
export function watchPointer(): void {
  window.addEventListener("pointermove", ({ clientX, clientY }) => {
    islandButton.classList.toggle("hovered", isAgentMode() && isOverIslandButton(clientX, clientY));
    setHovered(overlayHitTest(clientX, clientY));
  });
  window.addEventListener("blur", () => setHovered(false));
  card.addEventListener("pointerdown", startDrag);
}

/** A card that went away under a resting pointer must not keep the person's next click. */
export function releaseGoneCard(): void {
  if (isAgentMode() && root.dataset.hud !== "on") setHovered(false);
}

function overlayHitTest(x: number, y: number): boolean {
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

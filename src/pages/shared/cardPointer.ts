// The pointer on a card whose window lets every click beside it through.

import { tarnel, tell } from "./tarnel.ts";

/** Tells the program when the pointer comes onto the card and leaves it: only in between does the window take clicks. */
export function reportHover(card: HTMLElement): void {
  let hovered = false;
  const report = (now: boolean) => {
    if (now !== hovered) tell(tarnel.setOverlayMouseInteractive?.(now));
    hovered = now;
  };
  window.addEventListener("pointermove", ({ clientX: x, clientY: y }) => report(isOver(card, { x, y })));
  // A quick hand crosses the window's margin without a move in it.
  document.documentElement.addEventListener("pointerleave", () => report(false));
  window.addEventListener("blur", () => report(false));
}

export function isOver(card: HTMLElement, { x, y }: { x: number; y: number }): boolean {
  const box = card.getBoundingClientRect();
  return x >= box.left && x <= box.right && y >= box.top && y <= box.bottom;
}

/** A press on the card, outside what `controls` selects, lets the program move the window until it ends. */
export function startDrag(card: HTMLElement, event: PointerEvent, controls: string): void {
  if (event.button !== 0 || (event.target instanceof Element && event.target.closest(controls))) return;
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

import { byId } from "../../../shared/page.ts";

export const card = byId("card");

const panes = {
  running: byId("pane-running"),
  question: byId("pane-question"),
  error: byId("pane-error"),
};

export function showPane(shown: keyof typeof panes): void {
  for (const [name, pane] of Object.entries(panes)) pane.hidden = name !== shown;
  card.classList.toggle("attention", shown !== "running" && !onSettledGround());
  if (shown !== "running") card.scrollTop = 0;
}

/** From the settle card to the end of the corrections that follow it the card stays dark and does not flash. */
export function onSettledGround(): boolean {
  return card.classList.contains("settled");
}

export function flash(): void {
  card.classList.remove("flash");
  if (onSettledGround()) return;
  void card.offsetWidth; // a flash that is still going starts again only after a layout without it
  card.classList.add("flash");
}

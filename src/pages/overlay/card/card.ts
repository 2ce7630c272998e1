import type { PaintedOverlayState } from "../../../shared/chrome/overlayState.ts";
import { armChime } from "./chime.ts";
import { paintError } from "./panes/errorPane.ts";
import { card } from "./panes/panes.ts";
import { leaveQuestion, paintQuestion } from "./panes/questionPane.ts";
import { leaveRun, paintRun } from "./panes/runningPane.ts";
import { leaveSettle, paintSettle, paintSuccess } from "./panes/settle.ts";

export function applyCardState(state: PaintedOverlayState): void {
  if (state.kind === "running" || state.kind === "error") card.classList.remove("settled");
  card.classList.toggle("incomplete", state.kind === "success" && state.incomplete === true);
  armChime(state);
  if (state.kind !== "question") leaveQuestion();
  if (state.kind !== "settle") leaveSettle();

  // In the full-display chrome a run has no card.
  if (state.kind === "running" && state.chrome === "card") paintRun(state);
  else leaveRun();
  if (state.kind === "question") paintQuestion(state);
  else if (state.kind === "error") paintError(state);
  else if (state.kind === "success") paintSuccess(state);
  else if (state.kind === "settle") paintSettle(state);
}

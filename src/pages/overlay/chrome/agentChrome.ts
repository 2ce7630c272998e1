/*
 * Spreads one overlay state over the page: marks on the root, classes on the card, its backdrop
 * and the scribe light, then the island and the glass. Outside agent mode the same path runs with
 * everything switched off. The glass is refreshed last, once the classes and the island are up to
 * date, and again whenever the card or the window changes size.
 */
import type { PaintedOverlayState } from "../../../shared/chrome/overlayState.ts";
import { root } from "../../shared/dom.ts";
import { byId } from "../../shared/page.ts";
import { dropDecisionFrame } from "../glass/decisionBackdrop.ts";
import { applyGlassMode, refreshGlass } from "../glass/layGlass.ts";
import { paintIsland } from "./island.ts";
import { phaseOf } from "./phase.ts";
import { reportChrome } from "./report.ts";
import { resetScribeLevel } from "./scribeMeter.ts";

const card = byId("card");
const hudBackdrop = byId("hud-backdrop");
const scribe = byId("scribe");

export function applyChromeState(state: PaintedOverlayState): void {
  const agent = state.chrome === "agent";
  const phase = phaseOf(state);
  // An incomplete success has the phase "done", so the phase alone would leave its card hidden.
  const showsCard =
    phase === "waiting" || phase === "stopped" || (state.kind === "success" && state.incomplete === true);
  root.classList.toggle("agent-mode", agent);
  setMark("agent", agent && phase);
  setMark("hud", agent && (showsCard ? "on" : "off"));
  setMark("steady", agent && state.kind === "question" && state.steady === true && "on");
  card.classList.toggle("on", agent && showsCard);
  hudBackdrop.classList.toggle("on", agent && showsCard);
  if (!agent || !showsCard) dropDecisionFrame();
  applyGlassMode(state.glass);

  const hears = state.kind === "recording" && state.hearing !== false && !state.micIssue;
  scribe.classList.toggle("on", agent && hears);
  if (phase !== "recording") resetScribeLevel();
  paintIsland(agent ? state : null);
  refreshGlass();
}

function setMark(name: string, value: string | false): void {
  // A missing mark reads as false, so taking away what isn't there ends here and asks for no
  // report.
  if ((root.dataset[name] ?? false) === value) return;
  if (value) root.dataset[name] = value;
  else delete root.dataset[name];
  reportChrome();
}

new ResizeObserver(refreshGlass).observe(card);
window.addEventListener("resize", refreshGlass);

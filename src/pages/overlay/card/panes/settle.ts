import type { SettleState, SuccessState } from "../../../../shared/chrome/overlayState.ts";
import { disable, offer, setLine, setText } from "../../../shared/dom.ts";
import { byId } from "../../../shared/page.ts";
import { tarnel, tell } from "../../../shared/tarnel.ts";
import { keepCurrent } from "../../moving.ts";
import { card, flash, onSettledGround } from "./panes.ts";
import { paintLane, paintResult } from "./runningPane.ts";
import { paintTeachPanel } from "./teachPanel.ts";

const detail = byId("settle-detail");
const footer = byId("running-footer-note");
const actions = byId("settle-actions");
const approve = byId<HTMLButtonElement>("settle-approve");
const refine = byId<HTMLButtonElement>("settle-refine");

const disclaimer = footer.textContent;
const DWELL_MS = 12_000;
/** The card's owner waits no longer than this, however long the pointer rests on the card. */
const HOLD_MS = 120_000;
const LAST_WORDS_MS = 5000;

let wait: { mandatory: boolean; dwellMs: number; closesAtMs: number; latestMs: number } | null = null;

export function paintSuccess(state: SuccessState): void {
  paintTeachPanel(state.teach);
  if (state.lane) paintLane(state.lane);
  paintResult(state.headline);
  setLine(detail, state.incomplete || state.teach || onSettledGround() ? state.detail : "");
  flash();
}

export function paintSettle(state: SettleState): void {
  paintTeachPanel(undefined);
  if (state.lane) paintLane(state.lane);
  card.classList.add("settled");
  card.classList.remove("flash");
  paintResult(state.headline);
  setLine(detail, state.detail);
  actions.hidden = !tarnel.settleApprove;
  offer(approve);
  offer(refine, state.canRefine !== false && Boolean(tarnel.settleRefine));

  const settledAtMs = state.settledAtMs ?? Date.now();
  const dwellMs = state.dwellMs && state.dwellMs > 0 ? state.dwellMs : DWELL_MS;
  wait = {
    mandatory: state.mandatory === true,
    dwellMs,
    closesAtMs: settledAtMs + Math.min(dwellMs, HOLD_MS),
    latestMs: settledAtMs + HOLD_MS,
  };
  keepCurrent(paintWait);
}

export function leaveSettle(): void {
  // A success has a detail too, but waits for nothing.
  setLine(detail);
  if (!wait) return;
  wait = null;
  actions.hidden = true;
  setFooter(disclaimer);
}

function paintWait(): boolean {
  if (!wait) return false;
  if (wait.mandatory) {
    setFooter("Tap one to continue — this is how the agent learns your practice.", true);
    return false;
  }
  const now = Date.now();
  if (card.classList.contains("hovered")) wait.closesAtMs = Math.min(now + wait.dwellMs, wait.latestMs);
  const left = wait.closesAtMs - now;
  if (left > LAST_WORDS_MS) setFooter(disclaimer);
  else setFooter(`Closing in ${Math.max(1, Math.ceil(left / 1000))}s. No answer means nothing changes.`, true);
  return true;
}

function setFooter(text: string, asks = false): void {
  setText(footer, text);
  footer.classList.toggle("asks", asks);
}

approve.addEventListener("click", () => {
  disable([approve, refine]);
  tell(tarnel.settleApprove?.());
});

refine.addEventListener("click", () => {
  disable([approve, refine]);
  tell(tarnel.settleRefine?.());
});

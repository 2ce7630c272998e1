import type { LiveCallCardState, LiveCallView } from "../../shared/channels/clinic/automation.ts";
import { reportHover, startDrag } from "../shared/cardPointer.ts";
import { icon, setLine, setText } from "../shared/dom.ts";
import { byId } from "../shared/page.ts";
import { tarnel, tell } from "../shared/tarnel.ts";
import { paintFeed } from "./feed.ts";
import { callClock, footerOf, initialsOf, phoneText, stripOf } from "./words.ts";

const TICK_MS = 500;

const card = byId("card");
const takeover = byId<HTMLButtonElement>("takeover");
let ticker: ReturnType<typeof setInterval> | undefined;

reportHover(card);
card.addEventListener("pointerdown", (event) => startDrag(card, event, "button, #feed-wrap"));

takeover.addEventListener("click", () => {
  takeover.disabled = true;
  setText(takeover, "Requesting…");
  tell(tarnel.takeOverLiveCall?.());
});

tarnel.onLiveCallState?.((state) => {
  const ended = state.view.status === "ended";
  card.classList.toggle("ended", ended);
  setText(byId("title"), ended ? "Call ended" : "Live call — AI receptionist");
  paintCaller(state.view);
  paintStrip(state);
  paintFooter(state.view);
  // Last, when the others have taken their room.
  paintFeed(state.view);
  keepTime(state);
});

function paintCaller({ callerName = "", callerNumber = "", verified }: LiveCallView): void {
  const name = callerName.trim();
  const number = callerNumber.trim();
  byId("caller").classList.toggle("verified", verified);
  byId("avatar").replaceChildren(name ? initialsOf(name) : icon("phone"));
  setText(byId("caller-name"), name || (number ? "Unknown caller" : "Incoming caller"));
  setLine(byId("caller-number"), phoneText(number));
}

function paintStrip(state: LiveCallCardState): void {
  const strip = stripOf(state);
  byId("agent-strip").className = strip ? `visible ${strip.kind}` : "";
  if (!strip) return;
  const glyph = { running: "mark", done: "check", error: "warning" }[strip.kind];
  byId("agent-glyph").setAttribute("href", `#icon-${glyph}`);
  setText(byId("agent-title"), strip.title);
  setLine(byId("agent-detail"), strip.detail);
}

function paintFooter(view: LiveCallView): void {
  const { note, button, enabled, error } = footerOf(view);
  setLine(byId("takeover-error"), error);
  setText(byId("footer-note"), note);
  setLine(takeover, button);
  takeover.disabled = !enabled;
  takeover.classList.toggle("transferring", view.takeoverState === "transferring");
}

function keepTime({ view, cua }: LiveCallCardState): void {
  const tick = () => {
    setText(byId("timer"), callClock(view, Date.now()));
    const seconds = cua?.kind === "running" ? Math.max(0, Math.floor((Date.now() - cua.startedAtMs) / 1000)) : null;
    setText(byId("agent-time"), seconds === null ? "" : `${seconds} sec`);
  };
  tick();
  clearInterval(ticker);
  if ((view.status === "live" && view.startedAtMs) || cua?.kind === "running") ticker = setInterval(tick, TICK_MS);
}

// The call's transcript. It grows by what is new, and is drawn anew only when what was said has been corrected.

import type { LiveCallView } from "../../shared/channels/clinic/automation.ts";
import { make } from "../shared/dom.ts";
import { byId } from "../shared/page.ts";

const STICK_WITHIN_PX = 48;

type Entry = LiveCallView["transcript"][number];

const feed = byId("feed");
let shown = { callId: "", keys: [] as string[] };
/** False while the person reads further up. */
let stickToBottom = true;

feed.addEventListener("scroll", () => {
  stickToBottom = feed.scrollHeight - feed.scrollTop - feed.clientHeight < STICK_WITHIN_PX;
});

export function paintFeed({ callId, status, transcript, partial }: LiveCallView): void {
  const keys = transcript.map(({ at = 0, role, text }) => `${at}|${role}|${text}`);
  if (callId !== shown.callId) stickToBottom = true;
  const grows = callId === shown.callId && shown.keys.every((key, index) => key === keys[index]);
  const kept = grows ? shown.keys.length : 0;
  shown = { callId, keys };

  if (!grows) feed.replaceChildren();
  for (const passing of feed.querySelectorAll(".partial, .feed-empty")) passing.remove();
  const added = transcript.flatMap((entry, index) => {
    if (index < kept) return [];
    // Of a whole conversation that comes at once only the newest line moves in.
    const fresh = kept > 0 || index === transcript.length - 1;
    return lineOf(entry, transcript[index - 1], fresh ? "fresh" : "");
  });
  if (partial && status === "live") added.push(...lineOf(partial, transcript.at(-1), "partial"));
  if (kept + added.length === 0) added.push(placeholder(status));
  feed.append(...added);

  followEnd();
  requestAnimationFrame(followEnd);
}

/** A bubble, under the speaker's name when it is another's turn. */
function lineOf({ role, text }: Entry, before: Entry | undefined, kind: "fresh" | "partial" | ""): HTMLElement[] {
  const typing = kind === "partial" && !text.trim();
  const content = typing ? [make("i"), make("i"), make("i")] : [text];
  const bubble = make("p", `msg ${role} ${kind}`, ...content);
  if (before?.role === role) return [bubble];
  return [make("p", `role-label ${role} ${kind}`, role === "assistant" ? "Front desk" : "Caller"), bubble];
}

function placeholder(status: LiveCallView["status"]): HTMLElement {
  const text =
    status === "ended"
      ? "No transcript was captured for this call."
      : "On the line — the conversation will appear here as it happens.";
  return make("p", "feed-empty", text);
}

function followEnd(): void {
  if (stickToBottom) feed.scrollTop = feed.scrollHeight;
}

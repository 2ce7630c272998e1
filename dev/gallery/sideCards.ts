// The two cards at the side of the screen, in every state that a person can meet.

import type { Browser } from "playwright-core";
import { withDoubt } from "../../src/main/engine/output/sentences.ts";
import { ESC_STOP_DETAIL } from "../../src/main/overlay/activity/escStop.ts";
import type { LiveCallCua, LiveCallView } from "../../src/shared/channels/clinic/automation.ts";
import { type OverlayPage, openOverlay } from "./openOverlay.ts";

/** Brings a card's fresh page into one state. */
type Scene = (card: OverlayPage) => Promise<void>;

export interface SideCardScenes {
  page: "liveCall" | "snippet";
  width: number;
  height: number;
  scenes: Record<string, Scene>;
}

export const NASTY_TEXT = `<img src=x onerror="alert(1)">👩‍⚕️🦷${"W".repeat(1950)}`;

const transcript: LiveCallView["transcript"] = [
  { role: "assistant", text: "Good morning, this is the front desk. How can I help?" },
  { role: "caller", text: "Hi, it's Maya Okafor. I chipped a tooth last night." },
  { role: "caller", text: "Is there anything today?" },
  { role: "assistant", text: "I'm sorry to hear that. Let me look." },
];

export function callView(changes: Partial<LiveCallView> = {}): LiveCallView {
  const caller = { callerName: "Maya Okafor", callerNumber: "+1 555 010 0142", verified: true };
  const startedAtMs = Date.now() - 83_000;
  return { callId: "call-1", status: "live", ...caller, startedAtMs, transcript, takeoverConfigured: true, ...changes };
}

function call(changes: Partial<LiveCallView>, cua: LiveCallCua | null = null): Scene {
  return (card) => card.send("LiveCallState", { view: callView(changes), cua });
}

const run = { kind: "running", title: "Reading the schedule", startedAtMs: Date.now() - 12_000 } as const;
const stranger = { callerName: undefined, verified: false, transcript: [] };

export const liveCallScenes: SideCardScenes = {
  page: "liveCall",
  width: 520,
  height: 700,
  scenes: {
    "just answered": call({ ...stranger, callerNumber: undefined, startedAtMs: Date.now() }),
    "unknown caller speaks": call({ ...stranger, partial: { role: "caller", text: "" }, takeoverConfigured: false }),
    activity: call({ activity: "Looking for a free time", partial: { role: "assistant", text: "We have 2:30" } }),
    run: call({ partial: { role: "caller", text: "Afternoon would" } }, { ...run, detail: "Opening today's view." }),
    "run paused, take-over requested": call({ takeoverState: "requested" }, { ...run, paused: true }),
    "run done, transferring": call(
      { takeoverState: "transferring" },
      { kind: "done", title: "10 patients imported", detail: "Today's charts are in Corvane." },
    ),
    "run and take-over failed": call(
      { takeoverState: "failed" },
      {
        kind: "error",
        title: "Couldn't complete the booking",
        detail: withDoubt(ESC_STOP_DETAIL, "the patient's chart"),
      },
    ),
    ended: call({ status: "ended" }),
    "ended without a word": call({ ...stranger, status: "ended" }),
    "bad input": call(
      {
        callerName: `🦷 ${NASTY_TEXT.slice(0, 150)}`,
        callerNumber: NASTY_TEXT.slice(0, 30),
        transcript: Array.from({ length: 200 }, () => ({ role: "caller", text: NASTY_TEXT })),
        takeoverState: "failed",
        takeoverError: NASTY_TEXT.slice(0, 400),
      },
      { ...run, title: NASTY_TEXT, detail: NASTY_TEXT },
    ),
  },
};

const COMMAND = 'Get-Service -Name "MySQL*" |\n  Format-List Name, Status, StartType |\n  Out-String | Set-Clipboard';
const RESULT = "Name      : MySQL\nStatus    : Stopped\nStartType : Manual";

function snippet(text: string, pasted: string, ...buttons: string[]): Scene {
  return async (card) => {
    await card.send("ShowSnippet", { snippet: text });
    await card.answer("pasteSnippetReply", { ok: true, text: pasted });
    for (const name of buttons) await card.page.getByRole("button", { name }).click();
  };
}

export const snippetScenes: SideCardScenes = {
  page: "snippet",
  width: 560,
  height: 740,
  scenes: {
    new: snippet(COMMAND, ""),
    "pasted and copied": snippet(COMMAND, RESULT, "Paste result", "Copy"),
    sent: snippet(COMMAND, RESULT, "Paste result", "Send to support"),
    "bad input": snippet(NASTY_TEXT, NASTY_TEXT, "Paste result"),
  },
};

export async function openSideCard(browser: Browser, card: SideCardScenes, scene?: string): Promise<OverlayPage> {
  const { page, width, height, scenes } = card;
  const opened = await openOverlay(browser, { viewport: { width, height } }, page);
  if (scene) await scenes[scene]?.(opened);
  await opened.settle();
  return opened;
}

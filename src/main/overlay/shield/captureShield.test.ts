import { existsSync, readFileSync } from "node:fs";
import { join } from "node:path";
import { beforeEach, expect, test, vi } from "vitest";
import type { WindowState } from "../../../../dev/electron/window/windowState.ts";
import { press, screen, stateOf, useOwnWindows, usePracticeDesktop } from "../../../../test/support/ownWindows.ts";
import { saveSettings } from "../../base/settings.ts";
import { openAutomationOverlay } from "../openAutomationOverlay.ts";
import { updateLiveCallOverlay } from "../side/liveCall.ts";
import { openSnippetOverlay } from "../side/snippet.ts";
import { openAgentLane } from "../trace/agentLane.ts";
import { noteOverlayPainted } from "../window/reveal.ts";
import type { CaptureShieldAck } from "./acknowledgement.ts";
import { beginCaptureShieldSession, endCaptureShieldSession } from "./captureShield.ts";
import { noteOverlayChromeRects } from "./paintedChrome.ts";

useOwnWindows();
const stage = usePracticeDesktop();
const overlay = () => stateOf("overlay") as WindowState;

beforeEach(() => {
  screen.arrange([{ bounds: { x: 0, y: 0, width: 1920, height: 1080 }, scaleFactor: 1.5 }]);
  saveSettings({ appearance: { remoteSupportShowsAgentCard: true, cursorRing: false } });
});

function show(chrome: "card" | "agent"): void {
  noteOverlayPainted(openAutomationOverlay(undefined, { cursorRing: chrome === "agent" }).window.webContents);
}

/** A run of an engine whose version is unknown. */
function run() {
  const protectFile = join(stage.home, "protect.json");
  let journal = "";
  const { takeLine: says, end } = openAgentLane({ protectFile, journal: (text) => (journal += text) });
  const answer = (): CaptureShieldAck | null =>
    existsSync(protectFile) ? JSON.parse(readFileSync(protectFile, "utf8")) : null;
  const looks = (nonce: string) => {
    says(`12:00 INFO [protect-request] {"nonce":"${nonce}"}`);
    vi.advanceTimersByTime(40);
    return answer();
  };
  return { says, answer, looks, journal: () => journal, [Symbol.dispose]: end };
}

test("the card steps off the screen for a look, and comes back without the keyboard", () => {
  show("card");
  using engine = run();
  expect(engine.looks("a")).toEqual({
    v: 1,
    nonce: "a",
    protected: true,
    verified: "os-readback",
    rects: [{ kind: "automation", left: 923, top: 942, width: 1035, height: 618 }],
    rectsKind: "window",
    holdUntilMs: Date.now() + 860,
    at: Date.now(),
  });
  // A new owner waits for the end of the look as well.
  show("agent");
  engine.says('[protect-release] {"nonce":"another"}');
  vi.advanceTimersByTime(859);
  expect(overlay().visible).toBe(false);
  vi.advanceTimersByTime(1);
  expect(overlay()).toMatchObject({ visible: true, focused: false, hiddenFromCapture: false });
});

test("a card that opened during a look, and stepped aside for another, takes clicks", async () => {
  using engine = run();
  engine.looks("a");
  const card = openAutomationOverlay(undefined, { cursorRing: false });
  noteOverlayPainted(card.window.webContents);
  vi.advanceTimersByTime(860);
  expect(overlay().visible).toBe(true);
  engine.looks("b");
  expect(overlay().visible).toBe(false);
  vi.advanceTimersByTime(860);
  card.setState({ kind: "error", headline: "Stuck", detail: "" });
  const response = card.waitForUserResponse();
  await press("overlay", "Dismiss");
  expect(await response).toBe("dismiss");
});

test("the frame around the display stays, protected for as long as the look lasts", () => {
  show("agent");
  noteOverlayChromeRects([{ x: 700.5, y: 400, width: 500, height: 200 }]);
  using engine = run();
  const ack = engine.looks("a");
  expect(ack).toMatchObject({ protected: true, rectsKind: "painted" });
  expect(ack?.rects.at(-1)).toEqual({ kind: "chrome", left: 1050, top: 600, width: 752, height: 300 });
  expect(overlay()).toMatchObject({ visible: true, hiddenFromCapture: true });
  engine.says("[protect-release] ");
  expect(overlay().hiddenFromCapture).toBe(false);

  expect(engine.says("[capture] mode=shield reason=old-windows")).toBe(false);
  engine.looks("b");
  engine.says("[protect-release] ");
  vi.advanceTimersByTime(149);
  expect(overlay().hiddenFromCapture).toBe(true);
  vi.advanceTimersByTime(1);
  expect(overlay().hiddenFromCapture).toBe(false);
});

test("protection is on for an engine that hasn't spoken, and at rest unless support is to see the card", () => {
  show("card");
  expect(overlay().hiddenFromCapture).toBe(false);
  {
    using engine = run();
    expect(overlay().hiddenFromCapture).toBe(true);
    engine.says("[capture] mode=exclude");
    expect(overlay().hiddenFromCapture).toBe(false);
  }
  const first = beginCaptureShieldSession("first", { engineHandshakes: true });
  expect(overlay().hiddenFromCapture).toBe(false);
  const second = beginCaptureShieldSession("second", { engineHandshakes: false });
  endCaptureShieldSession(first);
  expect(overlay().hiddenFromCapture).toBe(true);
  saveSettings({ appearance: {} });
  endCaptureShieldSession(second);
  expect(overlay().hiddenFromCapture).toBe(true);
});

test("a window that opens during a look is shown after it, also when the engine is killed in it", () => {
  {
    using engine = run();
    expect(engine.looks("a")).toMatchObject({ protected: true, verified: "no-shielded-window", rects: [] });
    show("agent");
    expect(overlay().visible).toBe(false);
  }
  expect(overlay().visible).toBe(true);
});

test("the side cards step off the screen for a look, also one that opens during it", () => {
  updateLiveCallOverlay({ callId: "1", status: "live", verified: false, transcript: [], takeoverConfigured: false });
  expect(stateOf("live-call")?.hiddenFromCapture).toBe(false);
  show("agent");
  using engine = run();
  expect(engine.journal()).toContain("lanes=closed reason=no-overlay");
  expect(stateOf("live-call")?.hiddenFromCapture).toBe(true);
  engine.says('[protect-request] {"nonce":"a"}');
  openSnippetOverlay("Hello", null);
  const ack = engine.looks("b");
  expect(ack?.protected).toBe(true);
  expect(ack?.rects.map(({ kind }) => kind)).toEqual(["live-call", "snippet"]);
  expect([stateOf("live-call")?.visible, stateOf("snippet")?.visible]).toEqual([false, false]);
  engine.says("[protect-release] ");
  vi.advanceTimersByTime(150);
  expect(stateOf("live-call")).toMatchObject({ visible: true, hiddenFromCapture: false, clickThrough: true });
  expect(stateOf("snippet")?.visible).toBe(true);
});

test("a call that begins over the agent's frame closes the lane", () => {
  show("agent");
  updateLiveCallOverlay({ callId: "2", status: "live", verified: false, transcript: [], takeoverConfigured: false });
  using engine = run();
  expect(engine.journal()).toContain("lanes=closed reason=live-call");
});

test("the answer is what Windows says, after one more try at the flag", () => {
  show("agent");
  using engine = run();
  const affinity = vi.spyOn(stage.desktop, "displayAffinity").mockReturnValue(1);
  const relayered = vi.spyOn(stage.desktop, "setExtendedStyle");
  expect(engine.looks("a")).toMatchObject({ protected: false, reason: "automation-affinity-0x1" });
  expect(relayered).toHaveBeenCalled();
  affinity.mockReturnValue(null);
  expect(engine.looks("b")).toMatchObject({ protected: false, verified: "unverified", reason: "no-os-readback" });
});

test("broken lines get no answer, and of a flood the last request does", () => {
  show("card");
  using engine = run();
  expect(engine.says('[protect-request] {"nonce": "a')).toBe(true);
  engine.says('[thinking-delta] {"t": "[protect-request] "}');
  vi.advanceTimersByTime(40);
  expect([engine.answer(), overlay().visible]).toEqual([null, true]);
  for (let n = 0; n < 2000; n += 1) engine.says(`[protect-request] {"nonce":"n${n}","holdMs":60000}`);
  expect(engine.looks("last")?.nonce).toBe("last");
  vi.advanceTimersByTime(5000);
  expect(overlay().visible).toBe(true);
});

// The listener's whole day on a virtual clock. The hidden window, the card and the page are played here; all between
// them is real, but for the detector's ear, which reports what the test says is heard.
import { EventEmitter } from "node:events";
import { writeFileSync } from "node:fs";
import { type BrowserWindow, Notification, powerMonitor } from "electron";
import { afterEach, beforeEach, describe, expect, test, vi } from "vitest";
import { PracticeDesktop } from "../../../dev/practice/desktop/PracticeDesktop.ts";
import { freshHome } from "../../../test/support/freshHome.ts";
import { adapterRegistry } from "../adapters/registry.ts";
import { userDataPath } from "../base/files/folders.ts";
import { saveSettings } from "../base/settings.ts";
import type { RoomPromptRequest } from "../overlay/cards/roomPrompt.ts";
import { useDesktop } from "../platform/desktop.ts";
import { dropRecordingClaim, setRendererRecording } from "../webApp/claims/recordingClaims.ts";
import { takeRole } from "../webApp/windows.ts";
import type { RoomCaptureHandlers } from "./capture/captureWindow.ts";
import { describeCaptureError } from "./capture/messages.ts";
import { RoomListener } from "./detector/RoomListener.ts";
import { emptyEvidence } from "./detector/tracker/evidence.ts";
import * as listening from "./listening.ts";
import { showMainWindowForStart } from "./ports.ts";
import { pendingRoomListenerChecks, receiveRoomListenerCheckResult } from "./relay/check.ts";
import { pendingAppointmentStarts, receiveRoomListenerStartResult } from "./relay/start.ts";

/**
 * The id of the page that gets the requests. PAGE + 1 plays a page that wasn't asked.
 */
const PAGE = 7;
/**
 * A function and not a constant, so that each test gets its own arrays and its own desktop.
 */
const calm = () => ({
  ear: null as RoomCaptureHandlers | null,
  soundComes: true,
  heard: "nothing" as "nothing" | "strict" | "loose",
  card: null as RoomPromptRequest | null,
  overlayBusy: false,
  locked: false,
  url: "http://localhost:4319/",
  sent: [] as { channel: string; requestId: string; reason?: string }[],
  notes: [] as Notification[],
  log: [] as string[],
  desktop: new PracticeDesktop(),
});
/**
 * Replaced before each test. The mocks and helpers read it when they are called; one that kept the
 * object itself would go on changing the last test's world.
 */
let world = calm();

// The handlers are kept while the capture window is open and dropped when it is closed, so
// world.ear also tells whether the microphone is held.
vi.mock("./capture/captureWindow.ts", () => ({
  openCaptureWindow(handlers: RoomCaptureHandlers) {
    world.ear = handlers;
    return () => {
      world.ear = null;
    };
  },
}));
// A busy overlay refuses the card by returning false, and world.card stays as it was.
vi.mock("../overlay/cards/roomPrompt.ts", () => ({
  presentRoomPrompt(request: RoomPromptRequest) {
    if (!world.overlayBusy) world.card = request;
    return !world.overlayBusy;
  },
  dismissRoomPrompt() {
    world.card = null;
  },
}));
vi.mock("../base/log.ts", () => ({ log: (_: string, line: string) => world.log.push(line), messageOf: String }));

freshHome();
beforeEach(() => {
  world = calm();
  // The clock is faked before the sound's interval and the listener's own timers are set, or those
  // would run in real time. Nine in the morning leaves midnight far off until a test moves the
  // clock there.
  vi.useFakeTimers({ now: new Date(2027, 2, 8, 9) });
  useDesktop(world.desktop);
  const evidence = (holds: boolean) => ({ ...emptyEvidence(), score: Number(holds) });
  // Strict talk passes both tests and loose talk passes the second alone, so "loose" is what the
  // listener hears when only its milder measure holds.
  vi.spyOn(RoomListener.prototype, "evidence").mockImplementation(() => evidence(world.heard === "strict"));
  vi.spyOn(RoomListener.prototype, "looseEvidence").mockImplementation(() => evidence(world.heard !== "nothing"));
  vi.spyOn(Notification.prototype, "show").mockImplementation(function (this: Notification) {
    world.notes.push(this);
  });
  // Keeps what follows the last colon of the channel's name, which is how the tests ask for it.
  const send = (name: string, payload: { requestId: string }) =>
    world.sent.push({ channel: name.replace(/.*:/, ""), ...payload });
  // Just the parts of a window these tests need: an id to answer from, an address that can be
  // changed, and a send that records.
  const webContents = { id: PAGE, isDestroyed: () => false, getURL: () => world.url, send };
  const window = Object.assign(new EventEmitter(), { isDestroyed: () => false, webContents });
  takeRole("main", window as unknown as BrowserWindow);
  // Sound comes twice a second on the fake clock. Clearing soundComes leaves the microphone open
  // but silent.
  setInterval(() => world.soundComes && chunk(), 500);
  vi.spyOn(powerMonitor, "getSystemIdleState").mockImplementation(() => (world.locked ? "locked" : "active"));
  listening.startRoomListener();
});

// Each test must end with nothing left over: half a minute after the stop there is no card, no
// open microphone and no request still waiting for its page. The recording claim is dropped by
// hand, since a test may have set one.
afterEach(async () => {
  listening.stopRoomListener();
  await pass(30);
  expect([world.card, world.ear, pendingAppointmentStarts(), pendingRoomListenerChecks()]).toEqual([null, null, 0, 0]);
  dropRecordingClaim(PAGE);
  vi.useRealTimers();
});

/**
 * Its content doesn't matter, because the evidence is mocked; only its arrival counts. With the
 * microphone shut it does nothing.
 */
const chunk = () => world.ear?.onChunk(new Float32Array(1));
/**
 * The async form lets promises settle between timers, which work that awaits something in between
 * depends on.
 */
const pass = (seconds: number) => vi.advanceTimersByTimeAsync(seconds * 1000);
/**
 * Leaves out the status object's first value and joins the rest, as in "idle: Snoozed". It relies
 * on the order of the keys.
 */
const status = () => Object.values(listening.getRoomListenerStatus()).slice(1).join(": ");
const today = () => listening.getRoomListenerDiagnostics()?.today;
const sent = (channel: string) => world.sent.filter((each) => each.channel === channel);
const starts = () => sent("startRequested").map(({ reason }) => reason);
const lastId = (channel: string) => sent(channel).at(-1)?.requestId ?? "";
/**
 * Answers the latest start request and returns whether the report was accepted. Another page id
 * plays a stranger.
 */
const reportStart = (ok: boolean, reason?: string, page = PAGE) =>
  receiveRoomListenerStartResult({ requestId: lastId("startRequested"), ok, reason }, page);

/**
 * "unavailable/signed_out" becomes the verdict "unavailable" with the cause "signed_out"; without
 * a slash the cause stays undefined.
 */
function judge(said: string, page = PAGE): boolean {
  const [verdict = "", unavailable] = said.split("/");
  return receiveRoomListenerCheckResult({ requestId: lastId("checkRequested"), verdict, unavailable }, page);
}

function snoozedMinutes(): number {
  const until = listening.getRoomListenerDiagnostics()?.snoozedUntil;
  return until ? Math.round((Date.parse(until) - Date.now()) / 60_000) : 0;
}

function switchTo(enabled: boolean): void {
  saveSettings({ roomListener: { enabled } });
  listening.syncRoomListenerWithSettings();
}

/**
 * Looks before it waits, so something already true gives 0, and the result is exact to a second.
 * After a virtual hour it throws with the listener's log, so a wait that never ends fails with its
 * history.
 */
async function secondsUntil(happened: () => unknown): Promise<number> {
  for (let seconds = 0; seconds < 3600; seconds += 1) {
    if (happened()) return seconds;
    await pass(1);
  }
  throw new Error(`An hour passed without ${happened}:\n${world.log.join("\n")}`);
}

/**
 * Leaves the talk going on after the card appears; a test that wants a quiet room must set that
 * itself.
 */
function prompted(tier: "strict" | "loose" = "strict"): Promise<number> {
  world.heard = tier;
  return secondsUntil(() => world.card);
}

describe("a prompt", () => {
  // Each row holds the tier, the verdict, the card's phase after it (undefined when the card is
  // gone), the reasons of the starts sent, and the minutes of snooze left at the end.
  test.for([
    ["strict", "visit", "confirmed", ["confirmed"], 0],
    ["strict", "unsure", "confirmed", ["confirmed"], 0],
    ["strict", "not_visit", "not_clinical", [], 10],
    ["strict", "no_words", "not_clinical", [], 10],
    ["strict", "unavailable/signed_out", "signed_out", [], 10],
    ["strict", "unavailable/broken", "mic_unavailable", [], 10],
    ["strict", "busy", undefined, [], 10],
    ["strict", "a verdict of next year", "confirmed", [], 0],
    ["loose", "visit", "confirmed", ["confirmed"], 0],
    ["loose", "unsure", undefined, [], 0],
    ["loose", "unavailable", undefined, [], 10],
    ["loose", "a verdict of next year", undefined, [], 0],
  ] as const)("of the %s tier, judged '%s' in a room gone quiet", async ([tier, verdict, phase, started, snooze]) => {
    await prompted(tier);
    expect([world.card?.phase, status(), pendingRoomListenerChecks()]).toEqual(["checking", "prompting", 1]);
    // With the talk gone, the verdict has to carry the start alone. That parts "visit" from an
    // unknown verdict, which confirms a strict card here but starts nothing when the countdown
    // ends.
    world.heard = "nothing";
    judge(verdict);
    expect(world.card?.phase).toBe(phase);
    // The countdown is 30 seconds: nothing has been sent after 29, and the next second settles it.
    await pass(29);
    expect([starts(), Boolean(world.card)]).toEqual([[], phase === "confirmed"]);
    await pass(1);
    expect([starts(), world.card, snoozedMinutes()]).toEqual([started, null, snooze]);
  });

  test("without a verdict starts while the talk goes on; a stranger's or a late one changes nothing", async () => {
    await prompted();
    expect(judge("not_visit", PAGE + 1)).toBe(false);
    // The check gives up within these 20 seconds. It is cancelled at the page, and the strict card
    // goes on to its countdown without a verdict.
    await pass(20);
    expect([world.card?.phase, sent("checkCancelled").length]).toEqual(["confirmed", 1]);
    expect(judge("not_visit")).toBe(false);
    await pass(30);
    // The talk never stopped here, so the start goes out without the page's consent, under the
    // reason "auto" and not "confirmed".
    expect(starts()).toEqual(["auto"]);
    expect(today()).toMatchObject({ prompts: 1, autoStarts: 1, checks: { timeout: 1, not_visit: 0 } });
  });

  test("takes the first verdict, the first press and the first report, each from the page that was asked", async () => {
    await prompted();
    expect([judge("visit"), judge("busy")]).toEqual([true, false]);
    // The handler is kept apart from the card, so that the second press still reaches it if the
    // first has taken the card away.
    const press = world.card?.onAnswer;
    press?.("start");
    press?.("start");
    expect([starts(), pendingAppointmentStarts()]).toEqual([["accepted"], 1]);
    // The stranger's report comes first to show that it doesn't use up the request: the right page
    // is still heard after it, and only once.
    expect([reportStart(false, "failed", PAGE + 1), reportStart(true), reportStart(false)]).toEqual([
      false,
      true,
      false,
    ]);
    await pass(60);
    expect([starts(), today()?.starts, world.notes]).toEqual([["accepted"], { ok: 1 }, []]);
  });

  // Each row holds the page's reason, the name it is counted under, the notifications shown and
  // the minutes of snooze. A reason the listener doesn't know counts as "failed"; null means that
  // the page never answers, which ends as "timeout".
  test.for([
    ["already_live", "already_live", 0, 10],
    ["not_signed_in", "not_signed_in", 1, 10],
    ["the roof fell in", "failed", 1, 0],
    [null, "timeout", 1, 0],
  ] as const)("whose start the page answers with %s", async ([reason, counted, notes, snooze]) => {
    await prompted();
    world.card?.onAnswer("start");
    // Pressing start while the check still runs calls that check off.
    expect(sent("checkCancelled")).toHaveLength(1);
    if (reason) reportStart(false, reason);
    await pass(30);
    expect([today()?.starts, world.notes.length, snoozedMinutes()]).toEqual([{ [counted]: 1 }, notes, snooze]);
  });

  test("tells a page that isn't the web app nothing, and the person that the start failed", async () => {
    world.url = "https://www.corvane.example/";
    await prompted();
    // Long enough for the countdown to end, so the start is attempted and finds no page to ask.
    await pass(32);
    expect([world.sent, today()?.starts, status()]).toEqual([[], { no_page: 1 }, "idle: Snoozed"]);
    const shown = vi.fn();
    showMainWindowForStart.connect(shown);
    expect(world.notes.map(({ title }) => title)).toEqual(["Corvane couldn't start the appointment"]);
    // Clicking the notification is what brings up the main window, through the port connected
    // above.
    world.notes[0]?.emit("click");
    expect(shown).toHaveBeenCalledOnce();
  });

  // Each of these must end the countdown and also give the microphone back.
  test.for<[string, () => unknown]>([
    ["the setting is switched off", () => switchTo(false)],
    ["the person declines", () => world.card?.onAnswer("not_a_visit")],
    ["a run takes the overlay", () => world.card?.onAnswer("superseded")],
    ["the screen is locked", () => Object.assign(world, { locked: true })],
    ["a recording begins", () => setRendererRecording(true, PAGE)],
    ["another program takes the microphone", () => world.desktop.holdMicrophone("Call.exe")],
    ["Windows denies the microphone", () => world.desktop.denyMicrophone()],
    ["the microphone is pulled out", () => world.ear?.onError(describeCaptureError("ended"))],
    ["the sound stops coming", () => Object.assign(world, { soundComes: false })],
    ["the program quits", listening.stopRoomListener],
    [
      "the computer sleeps, and sends sound before it ticks",
      () => {
        // Moves the clock three hours without firing a timer. The chunk then arrives before any
        // tick could notice the gap, so the sound's own path has to deal with it.
        vi.setSystemTime(Date.now() + 3 * 3_600_000);
        chunk();
      },
    ],
  ])("starts nothing when, in its countdown, %s", async ([, happen]) => {
    await prompted();
    judge("visit");
    // Ten seconds and then twelve stay within the countdown of 30, so the card must have gone
    // because of the event and not because time ran out. The minute after that goes well past the
    // moment of the start.
    await pass(10);
    happen();
    await pass(12);
    expect([world.card, world.ear]).toEqual([null, null]);
    await pass(60);
    expect(starts()).toEqual([]);
  });

  test.for([
    ["a busy overlay", () => Object.assign(world, { overlayBusy: true }), "overlay_busy→remind_later"],
    ["a locked screen", () => Object.assign(world, { locked: true }), "superseded→remind_later"],
  ] as const)("behind %s asks no page, and comes again after five minutes", async ([, hide, answer]) => {
    hide();
    world.heard = "strict";
    // No card stays up to wait for, so the day's count of prompts shows that one was tried.
    await secondsUntil(() => today()?.prompts);
    expect([world.sent, world.card, snoozedMinutes(), today()?.answers]).toEqual([[], null, 5, { [answer]: 1 }]);
    Object.assign(world, { overlayBusy: false, locked: false });
    // More than 300 seconds, because the snooze of five minutes has to run out before evidence can
    // bring the card back.
    expect(await prompted()).toBeGreaterThan(300);
  });

  test("is gone with a screen that is locked in the last moment of its countdown, or during its check", async () => {
    await prompted();
    judge("visit");
    // The lock falls in the last half second, so the start must look at the screen once more when
    // the countdown ends.
    await pass(29.5);
    world.locked = true;
    await pass(0.5);
    expect([starts(), world.card]).toEqual([[], null]);
    world.locked = false;
    await prompted();
    world.locked = true;
    await pass(1);
    // The one cancelled check belongs to the second prompt; the first had its verdict before the
    // lock. A verdict that comes after the cancelling is refused.
    expect([judge("visit"), sent("checkCancelled").length, world.card]).toEqual([false, 1, null]);
  });

  test("that is declined rests half an hour and waits longer next time, until midnight", async () => {
    expect(await prompted()).toBe(36);
    world.card?.onAnswer("not_a_visit");
    expect(status()).toBe("idle: Snoozed");
    // After the half hour of 1800 seconds it takes 51 more, against 36 for the first prompt of the
    // day: that is the longer wait.
    expect(await prompted()).toBe(1800 + 6 + 45);
    world.card?.onAnswer("not_a_visit");
    await pass(10);
    // Two seconds before midnight. After the first the dismissals still count, and the second
    // turns the day.
    vi.setSystemTime(new Date(2027, 2, 8, 23, 59, 58));
    await pass(1);
    expect(listening.getRoomListenerDiagnostics()?.dismissalsToday).toBe(2);
    await pass(1);
    // The order matters: the summary has to be written while the old day's counts are still there.
    expect(world.log.slice(-2)).toEqual([
      "day summary prompts=2 auto=0 cancels=- answers=not_a_visit:2 checks=- starts=- capture_failures=- mic_busy=0 listened=2min loose=0/0/0/0 dismissals=2",
      "new day — dismissals 2 → 0",
    ]);
    expect(listening.getRoomListenerDiagnostics()).toMatchObject({ dismissalsToday: 0, today: { prompts: 0 } });
  });

  test("comes later when nobody is due, and less so with a patient open", async () => {
    vi.spyOn(adapterRegistry.get("open-dental"), "listAppointmentsToday").mockResolvedValue([]);
    saveSettings({ preferredAdapter: "open-dental" });
    world.desktop.openWindow({ title: "Open Dental {Admin}", exe: "OpenDental.exe" });
    world.desktop.showPatient("Roe, Alex - 1234");
    // The microphone has long been open by then, so the 71 seconds measured next don't include its
    // opening.
    await pass(130);
    expect(await prompted()).toBe(1 + 70);
  });
});

describe("the microphone", () => {
  test("is left to another program, and taken again three minutes after it", async () => {
    // The elements are evaluated in order, so the two statuses are taken before and after the five
    // seconds it takes to open the microphone.
    expect([status(), await secondsUntil(() => world.ear), status()]).toEqual(["idle: Getting ready", 5, "listening"]);
    world.desktop.holdMicrophone("Téléphone.exe");
    expect(await secondsUntil(() => !world.ear)).toBe(10);
    expect(listening.getRoomListenerDiagnostics()).toMatchObject({
      detail: "Another app is using the mic",
      micBusyApps: ["Téléphone.exe"],
      today: { micBusyEpisodes: 1 },
    });
    world.desktop.holdMicrophone("Téléphone.exe", false);
    // 190 seconds in all, of which 180 are the three minutes of rest.
    expect(await secondsUntil(() => world.ear)).toBe(5 + 180 + 5);
  });

  test("is neither kept nor left for longer because the clock was set back", async () => {
    // Two hours is more than secondsUntil waits. A delay reckoned by the wall clock alone would
    // grow by that much and make the test throw.
    const setBack = () => vi.setSystemTime(Date.now() - 2 * 3_600_000);
    await secondsUntil(() => world.ear);
    world.desktop.holdMicrophone("Call.exe");
    // Partway through the ten seconds the listener takes to let go. The later jumps fall in the
    // rest after another program and in the wait after a failure.
    await pass(7);
    setBack();
    expect(await secondsUntil(() => !world.ear)).toBeLessThan(10);
    world.desktop.holdMicrophone("Call.exe", false);
    await pass(10);
    setBack();
    expect(await secondsUntil(() => world.ear)).toBeLessThan(60);
    world.ear?.onError(describeCaptureError("NotFoundError"));
    await pass(10);
    setBack();
    expect(await secondsUntil(() => world.ear)).toBeLessThan(60);
  });

  test("is taken again three minutes after a recording, and what was heard before it counts no more", async () => {
    // What is heard ends only if the listener really calls resetAudio. If it didn't, the strict
    // talk would still be there when the microphone reopens and would raise a card within the
    // minute below.
    vi.spyOn(RoomListener.prototype, "resetAudio").mockImplementation(() => {
      world.heard = "nothing";
    });
    await pass(10);
    world.heard = "strict";
    setRendererRecording(true, PAGE);
    await secondsUntil(() => !world.ear);
    setRendererRecording(false, PAGE);
    expect(await secondsUntil(() => world.ear)).toBe(1 + 180 + 5);
    await pass(60);
    expect(world.card).toBeNull();
  });

  test("stays shut while Windows denies it, and while the setting is off", async () => {
    world.desktop.denyMicrophone();
    await pass(600);
    expect([world.ear, status()]).toEqual([null, "unavailable: Mic access is turned off in Windows privacy settings"]);
    world.desktop.denyMicrophone(false);
    expect(await secondsUntil(() => world.ear)).toBe(10);
    switchTo(false);
    // No time passes after the switch, so the microphone must shut during the sync itself and not
    // at a later tick.
    expect([world.ear, status()]).toEqual([null, "off"]);
    await pass(600);
    expect(world.ear).toBeNull();
  });

  test("stays shut when the settings that switched it off can no longer be read", async () => {
    switchTo(false);
    // Cut off in the middle, so it can't be parsed. Falling back to defaults must not turn the
    // listener on again.
    writeFileSync(userDataPath("settings.json"), '{ "roomList');
    await pass(10);
    expect([world.ear, status()]).toEqual([null, "off"]);
  });

  test("is tried again ever more seldom while it fails, until it has worked for a minute", async () => {
    world.soundComes = false;
    await pass(5);
    // Waits for the microphone to be given up first, then counts the seconds until it is opened
    // again, so the time the failure takes to show isn't included.
    const waitAfterFailure = async () => {
      await secondsUntil(() => !world.ear);
      return secondsUntil(() => world.ear);
    };
    // The wait grows with each failure and stops growing at ten minutes.
    for (const seconds of [60, 120, 300, 600, 600]) expect(await waitAfterFailure()).toBe(seconds);
    expect(status()).toBe("unavailable: The mic stopped sending sound");
    world.soundComes = true;
    world.ear?.onStarted({ sampleRate: 16_000 });
    expect(status()).toBe("listening");
    // A minute of working sound clears the count of failures, so the next wait is the first step
    // of 60 seconds again and not 600.
    await pass(60);
    world.soundComes = false;
    expect(await waitAfterFailure()).toBe(60);
  });
});

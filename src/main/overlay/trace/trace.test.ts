/*
 * Runs the lane, the console lines and the trace together and looks at what ends up in a run's
 * journal or in the journal index. Time is faked and the index is mocked, so the one-minute wait
 * can be stepped through. Each case gets its own overlay generation, on which the modules' shared
 * state depends.
 */
import type { BrowserWindow } from "electron";
import { afterEach, beforeEach, expect, it, vi } from "vitest";
import { useDesktop } from "../../platform/desktop.ts";
import { emptyDesktop } from "../../platform/emptyDesktop.ts";
import { appendJournalIndexRow } from "../../watchtower/journal/journalIndex.ts";
import { nextOverlayGeneration } from "../current.ts";
import { openAgentLane } from "./agentLane.ts";
import { noteOverlayConsoleLine } from "./consoleLines.ts";
import { hudTrace } from "./hudTrace.ts";

vi.mock("../../watchtower/journal/journalIndex.ts", () => ({ appendJournalIndexRow: vi.fn() }));

const bounds = { x: 0, y: 0, width: 1920, height: 1080 };
const window = { getBounds: () => bounds, getNativeWindowHandle: () => Buffer.alloc(8, 1) } as BrowserWindow;
const MOTION = "[hud] motion=full spin=turning gpu=on fps=60 vis=visible";

beforeEach(() => {
  vi.useFakeTimers();
  useDesktop(emptyDesktop);
  // Module state outlives a test. A new generation gives the next one a fresh allowance of glass
  // and motion lines and shuts out old pending lines.
  nextOverlayGeneration();
});
afterEach(() => {
  // Lets a motion word that still waits run out into the mocked index, before the calls are
  // cleared and real time returns.
  vi.runAllTimers();
  vi.clearAllMocks();
  vi.useRealTimers();
});

/** What a run that begins now finds in its journal, the lane's own line aside. */
function journalOfRun(during = () => {}): string[] {
  let journal = "";
  const lane = openAgentLane({ protectFile: "unused", journal: (text) => (journal += text) });
  during();
  lane.end();
  // Cuts off the lane's decision line in front and the empty piece after the last line break.
  return journal.split("\n").slice(1, -1);
}

it("a run's journal gets what its owner's overlay wrote before and during it", () => {
  hudTrace("hud", "of an earlier owner");
  nextOverlayGeneration();
  for (let n = 1; n <= 9; n += 1) hudTrace("monitor", `line ${n}`);
  const lines = journalOfRun(() => hudTrace("hud", "during"));
  expect(lines).toEqual([...Array.from({ length: 8 }, (_, i) => `[monitor] line ${i + 1}`), "[hud] during"]);
  // The first run emptied the pending list, so a second run of the same owner finds nothing.
  expect(journalOfRun()).toEqual([]);
});

it("the page's word on its motion goes to the run, or after a minute to the index", () => {
  noteOverlayConsoleLine(window, MOTION);
  // The same generation speaks a second time, which adds no second line.
  noteOverlayConsoleLine(window, MOTION);
  expect(journalOfRun()).toEqual([MOTION]);
  nextOverlayGeneration();
  noteOverlayConsoleLine(window, ` ${MOTION}\n`);
  // One millisecond short of the 60,000 that the word waits for a run.
  vi.advanceTimersByTime(59_999);
  expect(appendJournalIndexRow).not.toHaveBeenCalled();
  vi.advanceTimersByTime(1);
  expect(appendJournalIndexRow).toHaveBeenCalledWith(
    expect.objectContaining({ kind: "hud", runId: null, tag: "hud", event: MOTION.slice(6) }),
  );
});

it("the page's word on its glass comes with where the window lies, four times an owner", () => {
  const glass = "[hud] glass top=frost bottom=none hud=off frame=-5,0,1920x1080 view=1920x1080";
  const lines = journalOfRun(() => {
    // The fifth report exceeds the four that one generation may trace.
    for (let n = 0; n < 5; n += 1) noteOverlayConsoleLine(window, glass);
    noteOverlayConsoleLine(window, glass.replace("1920x1080", "192000x1080"));
    noteOverlayConsoleLine(window, "anything else");
  });
  expect(lines).toHaveLength(4);
  expect(lines[0]).toBe(
    `${glass} win=0,0,1920x1080 display=0,0,1920x1080 work=0,0,1920x1040 scale=1.00 frame-phys=none taskbar=unknown`,
  );
});

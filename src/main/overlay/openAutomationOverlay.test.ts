import type { BrowserWindow, Rectangle } from "electron";
import { afterEach, beforeEach, describe, expect, it, vi } from "vitest";
import { PracticeDesktop } from "../../../dev/practice/desktop/PracticeDesktop.ts";
import type { OverlayState, PaintedOverlayState } from "../../shared/chrome/overlayState.ts";
import { useDesktop } from "../platform/desktop.ts";
import { emptyDesktop } from "../platform/emptyDesktop.ts";
import {
  currentOverlayGeneration,
  isAutomationOverlayActive,
  overlay,
  overlayOwnerKind,
  overlaySettleCardNow,
} from "./current.ts";
import { openAutomationOverlay, parkFailurePane } from "./openAutomationOverlay.ts";
import { presses } from "./waits/presses.ts";
import { setOverlayGrow } from "./window/cardMoves.ts";
import { setOverlayClickThroughLock, setOverlayMouseInteractive } from "./window/clickThrough.ts";
import { overlayHoldsForegroundNow } from "./window/keyboard.ts";
import { noteOverlayPainted } from "./window/reveal.ts";

interface FakeWindow extends BrowserWindow {
  sent: [channel: string, payload: unknown][];
  ignoresMouse: boolean | null;
}

/** A laptop at 150 % and a monitor at 100 % to its right. */
const { electron, laptop, monitor } = vi.hoisted(() => {
  const display = (bounds: Rectangle, taskbar: number, scaleFactor: number) => ({
    bounds,
    workArea: { ...bounds, height: bounds.height - taskbar },
    scaleFactor,
  });
  return {
    electron: { pointer: { x: 0, y: 0 }, settings: {} as object, hwnd: 0n },
    laptop: display({ x: 0, y: 0, width: 1280, height: 720 }, 40, 1.5),
    monitor: display({ x: 1280, y: -200, width: 1920, height: 1080 }, 0, 1),
  };
});

vi.mock("../watchtower/journal/journalIndex.ts", () => ({ appendJournalIndexRow: () => {} }));
vi.mock("../base/settings.ts", () => ({
  getSettings: () => electron.settings,
  remoteSupportShowsAgentCard: () => false,
}));
vi.mock("./pointer/agentPointer.ts");
vi.mock("./glass/backdrops.ts");
vi.mock("./glass/seed.ts");
vi.mock("electron", async () => {
  const { EventEmitter } = await import("node:events");
  class Window extends EventEmitter {
    sent: unknown[] = [];
    ignoresMouse: boolean | null = null;
    #bounds: object;
    #alive = true;
    #visible = false;
    webContents = Object.assign(new EventEmitter(), {
      isLoadingMainFrame: () => false,
      isCrashed: () => false,
      send: (...message: unknown[]) => this.sent.push(message),
      setBackgroundThrottling: () => {},
      focus: () => {},
    });
    constructor({ x, y, width, height }: Rectangle) {
      super();
      this.#bounds = { x, y, width, height };
    }
    getBounds = () => this.#bounds;
    setBounds = (bounds: object) => {
      this.#bounds = bounds;
    };
    setIgnoreMouseEvents = (ignores: boolean) => {
      this.ignoresMouse = ignores;
    };
    isDestroyed = () => !this.#alive;
    isVisible = () => this.#visible;
    show = () => {
      this.#visible = true;
    };
    showInactive = this.show;
    destroy = () => {
      this.#alive = false;
      this.emit("closed");
    };
    getNativeWindowHandle = () => Buffer.from(new BigInt64Array([electron.hwnd]).buffer);
    loadURL = async () => {};
    setResizable = () => {};
    setContentProtection = () => {};
    setAlwaysOnTop = () => {};
    focus = () => {};
    setFocusable = () => {};
    setSkipTaskbar = () => {};
  }
  const at = (x: number) => (x >= monitor.bounds.x ? monitor : laptop);
  return {
    app: { getAppPath: () => "", getGPUFeatureStatus: () => ({ gpu_compositing: "disabled_software" }) },
    BrowserWindow: Window,
    screen: {
      getPrimaryDisplay: () => laptop,
      getCursorScreenPoint: () => electron.pointer,
      getDisplayNearestPoint: ({ x }: { x: number }) => at(x),
      getDisplayMatching: ({ x }: Rectangle) => at(x),
    },
  };
});

const windowOf = (handle: { window: BrowserWindow }) => handle.window as FakeWindow;
const states = (window: FakeWindow) =>
  window.sent
    .filter(([channel]) => channel === "tarnel:automation:state")
    .map(([, state]) => state as PaintedOverlayState);
const progress = (window: FakeWindow) =>
  window.sent.filter(([channel]) => channel === "tarnel:automation:progress").map(([, view]) => view);

beforeEach(() => {
  vi.useFakeTimers();
  useDesktop(emptyDesktop);
  electron.pointer = { x: 10, y: 10 };
  electron.settings = {};
});

afterEach(() => {
  openAutomationOverlay().destroy();
  expect(vi.getTimerCount()).toBe(0);
  vi.useRealTimers();
});

describe("the overlay's owner", () => {
  it("keeps the window from an earlier one, whose waits end and whose say is over", async () => {
    const first = openAutomationOverlay();
    const window = windowOf(first);
    const response = first.waitForUserResponse();
    const second = openAutomationOverlay({ id: "start", title: "Booking", startedAtMs: 1 });
    expect(second.window).toBe(window);
    expect(await response).toBe("dismiss");
    first.setState({ kind: "error" });
    expect(states(window).at(-1)?.kind).toBe("error");
    expect(overlayOwnerKind()).toBe("running");
    expect([first.leave(10), first.destroyIfOwner(), window.isDestroyed()]).toEqual([false, false, false]);
    expect(second.destroyIfOwner()).toBe(true);
    expect(overlayOwnerKind()).toBeNull();
  });

  it("leaves after its fade, unless it has something new to show", () => {
    const handle = openAutomationOverlay();
    expect([handle.leave(500), handle.leave(500)]).toEqual([true, true]);
    handle.setState({ kind: "success" });
    vi.advanceTimersByTime(1000);
    expect(handle.window.isDestroyed()).toBe(false);
    handle.leave(500);
    vi.advanceTimersByTime(500);
    expect(handle.window.isDestroyed()).toBe(true);
  });

  it("is told apart by what it painted last", async () => {
    const handle = openAutomationOverlay();
    handle.setState({ kind: "settle", headline: "Done", detail: "Was that right?", settledAtMs: 5, mandatory: true });
    expect(overlaySettleCardNow()).toEqual({ mandatory: true, paintedAtMs: 5 });
    handle.setState({ kind: "error" });
    expect([isAutomationOverlayActive(), overlayOwnerKind()]).toEqual([false, "error"]);
    parkFailurePane(handle);
    const generation = currentOverlayGeneration();
    openAutomationOverlay().setState({ kind: "success" });
    await vi.advanceTimersByTimeAsync(0);
    expect([isAutomationOverlayActive(), currentOverlayGeneration()]).toEqual([true, generation + 1]);
  });

  it("hears a dismissal when its window was closed, also before it asked", async () => {
    const { window, waitForUserResponse } = openAutomationOverlay();
    const response = waitForUserResponse();
    window.destroy();
    expect(await Promise.all([response, waitForUserResponse()])).toEqual(["dismiss", "dismiss"]);
  });
});

describe("the overlay's window", () => {
  const frame = { agentChrome: true, cursorRing: false };

  it.each([
    ["a run", {}, {}, laptop.bounds],
    ["a notice", { cursorRing: false }, {}, { x: 295, y: 268, width: 690, height: 412 }],
    ["a run where the card is preferred", {}, { agentOverlay: "card" }, { x: 295, y: 268, width: 690, height: 412 }],
    ["a prompt that needs the frame", { ...frame, forceAgentChrome: true }, { agentOverlay: "card" }, laptop.bounds],
  ])("has its place for %s", (_, options, appearance, bounds) => {
    electron.settings = { appearance };
    expect(openAutomationOverlay(undefined, options).window.getBounds()).toEqual(bounds);
  });

  it("follows the pointer to another display while the run works, not while it is paused", () => {
    const handle = openAutomationOverlay();
    electron.pointer = { x: 1500, y: 0 };
    handle.setState({ kind: "running", steps: [], pausedAtMs: 1 });
    expect(handle.window.getBounds()).toEqual(laptop.bounds);
    handle.setState({ kind: "running", steps: [] });
    expect(handle.window.getBounds()).toEqual(monitor.bounds);
    openAutomationOverlay(undefined, { cursorRing: false });
    expect(handle.window.getBounds().width).toBe(690);
  });

  it("is shown when its page has painted, or after five seconds", () => {
    const { window, destroy } = openAutomationOverlay();
    openAutomationOverlay();
    expect(window.isVisible()).toBe(false);
    noteOverlayPainted(window.webContents);
    expect(window.isVisible()).toBe(true);
    destroy();
    const next = openAutomationOverlay().window;
    vi.advanceTimersByTime(5000);
    expect(next.isVisible()).toBe(true);
  });

  it("stops the run when a person closes it, but none while it shows a recorded visit", () => {
    const handle = openAutomationOverlay();
    const stopped = vi.fn();
    presses.on("cancel", stopped);
    windowOf(handle).emit("close");
    handle.setState({ kind: "recording" });
    windowOf(handle).emit("close");
    presses.off("cancel", stopped);
    expect(stopped).toHaveBeenCalledOnce();
  });

  it("takes the mouse over its controls, except from the engine", () => {
    const window = windowOf(openAutomationOverlay());
    noteOverlayPainted(window.webContents);
    const ignores = [window.ignoresMouse];
    setOverlayClickThroughLock(true);
    setOverlayMouseInteractive(true);
    ignores.push(window.ignoresMouse);
    setOverlayClickThroughLock(false);
    ignores.push(window.ignoresMouse);
    expect(ignores).toEqual([true, true, false]);
  });

  it("grows a card upwards for a long question, up to a limit", () => {
    const { window } = openAutomationOverlay(undefined, { cursorRing: false });
    const heights = [100, 100, 1000, 0].map((px) => {
      setOverlayGrow(px);
      const { y, height } = window.getBounds();
      expect(y + height).toBe(680);
      return height;
    });
    expect(heights).toEqual([512, 612, 862, 412]);
    openAutomationOverlay();
    setOverlayGrow(100);
    expect(window.getBounds()).toEqual(laptop.bounds);
  });
});

describe("what the page receives", () => {
  it("is every state, and the progress only when it changed", () => {
    const handle = openAutomationOverlay();
    handle.setState({ kind: "running", steps: [] });
    expect(states(windowOf(handle))).toHaveLength(2);
    expect(progress(windowOf(handle))).toMatchObject([{ visible: true, insets: { bottom: 40 } }]);
    openAutomationOverlay(undefined, { cursorRing: false, agentChrome: true });
    openAutomationOverlay(undefined, { cursorRing: false, agentChrome: true });
    expect(progress(windowOf(handle)).slice(1)).toEqual([null]);
  });

  it("is the latest of a flood of thoughts, and none of them after what followed", () => {
    const handle = openAutomationOverlay();
    const said = () =>
      states(windowOf(handle)).map((state) => (state.kind === "running" && state.taskName) || state.kind);
    const flood = (last: string) => {
      for (let n = 0; n < 1000; n += 1) handle.setState({ kind: "running", steps: [], taskName: `thought ${n}` });
      handle.setState({ kind: "running", steps: [], taskName: last });
    };
    flood("first");
    vi.advanceTimersByTime(200);
    expect(said().at(-1)).toBe("first");
    flood("second");
    handle.setState({ kind: "question" });
    vi.advanceTimersByTime(200);
    expect(said().slice(-2)).toEqual(["second", "question"]);
    flood("third");
    openAutomationOverlay();
    vi.advanceTimersByTime(200);
    expect(said()).not.toContain("third");
    expect(said().length).toBeLessThan(40);
  });

  it("never names the practice software's window", () => {
    const handle = openAutomationOverlay();
    const question: OverlayState = { kind: "question", takeKeyboard: true, keyboardPms: { hwnd: "7", exes: [] } };
    handle.setState(question);
    openAutomationOverlay();
    handle.setState(question);
    const [asked, superseded] = states(windowOf(handle)).filter(({ kind }) => kind === "question");
    expect(asked).toEqual({
      kind: "question",
      takeKeyboard: true,
      keyboardHeld: false,
      chrome: "agent",
      glass: "frost",
    });
    expect(superseded).toEqual({ kind: "question", takeKeyboard: true, chrome: "agent", glass: "frost" });
  });
});

describe("a question that asks for the keyboard", () => {
  const question: OverlayState = {
    kind: "question",
    takeKeyboard: true,
    keyboardPms: { hwnd: null, exes: ["OpenDental"] },
  };
  const held = (window: FakeWindow) =>
    states(window).flatMap((state) => (state.kind === "question" ? [state.keyboardHeld] : []));
  let desktop: PracticeDesktop;

  beforeEach(() => {
    desktop = new PracticeDesktop();
    useDesktop(desktop);
    electron.hwnd = BigInt(desktop.openWindow({ title: "Overlay", pid: process.pid, topmost: true }));
    desktop.personFocuses(desktop.openWindow({ title: "Open Dental", exe: "OpenDental.exe" }));
    desktop.personIdleFor(5000);
    desktop.guardForeground("needsAttachedInput");
  });
  afterEach(() => {
    electron.hwnd = 0n;
  });

  it("gets it from the practice software, a moment after it was painted", async () => {
    const handle = openAutomationOverlay();
    handle.setState(question);
    expect(held(windowOf(handle))).toEqual([false]);
    await vi.advanceTimersByTimeAsync(0);
    expect(held(windowOf(handle))).toEqual([false, true]);
    expect(overlayHoldsForegroundNow()).toBe(true);
  });

  it("gives it on at once when a press closes it, and else waits for a second click", async () => {
    const handle = openAutomationOverlay();
    const close = () => {
      setOverlayMouseInteractive(true);
      overlay.pressedAtMs = performance.now();
      handle.destroyIfOwner();
      handle.setState(question);
      return [handle.window.isDestroyed(), overlayOwnerKind()];
    };
    expect(close()).toEqual([false, null]);
    expect(isAutomationOverlayActive()).toBe(false);
    desktop.personFocuses(String(electron.hwnd));
    expect(close()).toEqual([true, null]);
  });

  it("leaves it with a person who works elsewhere, and with whoever asked next", async () => {
    const handle = openAutomationOverlay();
    desktop.personIdleFor(1000);
    handle.setState(question);
    await vi.advanceTimersByTimeAsync(0);
    expect(overlayHoldsForegroundNow()).toBe(false);
    desktop.personIdleFor(5000);
    desktop.guardForeground("closed");
    handle.setState(question);
    openAutomationOverlay().setState({ kind: "success" });
    await vi.advanceTimersByTimeAsync(0);
    expect(held(windowOf(handle))).toEqual([false, false]);
  });
});

/**
 * Changes the foreground on a thread of its own. Windows runs the handlers of the calling thread's windows inside that
 * call: on the main thread that is JavaScript on koffi's own stack, where a garbage collection can abort the process.
 * koffi's `.async` won't do, since input must be attached, used and detached by one and the same thread.
 */
import { once } from "node:events";
import type { MessagePort, Worker } from "node:worker_threads";
import { log, messageOf } from "../../../base/log.ts";
import { oneAtATime } from "../../../base/time/oneAtATime.ts";
import { withTimeout } from "../../../base/time/timing.ts";
import type { Desktop } from "../../contract.ts";
import { type Koffi, startKoffiThread, toHandle } from "../koffi.ts";

/** Also covers the thread's start on a busy computer. */
const LONGEST_CHANGE_MS = 5000;

interface Change {
  window: bigint;
  attached: boolean;
}

let thread: Worker | null = null;
const inTurn = oneAtATime();

export const foregroundCalls: Pick<Desktop, "setForeground" | "setForegroundAttached"> = {
  setForeground: (hwnd) => inTurn(() => askThread({ window: toHandle(hwnd), attached: false })),
  setForegroundAttached: (hwnd) => inTurn(() => askThread({ window: toHandle(hwnd), attached: true })),
};

async function askThread(change: Change): Promise<boolean> {
  try {
    thread ??= startKoffiThread(serveChanges);
    thread.postMessage(change);
    const [inFront] = await withTimeout(once(thread, "message"), LONGEST_CHANGE_MS, "Windows did not answer");
    return inFront;
  } catch (error) {
    log("refocus", `the foreground was not changed: ${messageOf(error)}`);
    // Its late answer would be taken for that of the next change.
    void thread?.terminate();
    thread = null;
    return false;
  }
}

/** Runs on the other thread: it may use only its parameters. */
function serveChanges(koffi: Koffi, mainThread: MessagePort): void {
  const user32 = koffi.load("user32.dll");
  const kernel32 = koffi.load("kernel32.dll");
  const GetForegroundWindow = user32.func("intptr GetForegroundWindow()");
  const SetForegroundWindow = user32.func("int32 SetForegroundWindow(intptr hwnd)");
  const GetWindowThreadProcessId = user32.func("uint32 GetWindowThreadProcessId(intptr hwnd, void *pid)");
  const IsHungAppWindow = user32.func("int32 IsHungAppWindow(intptr hwnd)");
  const AttachThreadInput = user32.func("int32 AttachThreadInput(uint32 from, uint32 to, int32 attach)");
  const PeekMessageW = user32.func(
    "int32 PeekMessageW(void *message, intptr hwnd, uint32 from, uint32 to, uint32 how)",
  );
  const GetCurrentThreadId = kernel32.func("uint32 GetCurrentThreadId()");
  const Sleep = kernel32.func("void Sleep(uint32 ms)");

  // Only a thread with a message queue can be attached, and it gets one by looking into it.
  PeekMessageW(new Uint8Array(48), 0, 0, 0, 0);
  mainThread.on("message", ({ window, attached }: Change) => {
    mainThread.postMessage(attached ? bringForwardAttached(window) : bringForward(window));
  });

  /**
   * Whether the window is in front afterwards. Nobody is while the foreground changes hands, since the next program must
   * take it first; when Windows has refused, as while the screen is locked, there is nothing to wait for.
   */
  function bringForward(window: bigint): boolean {
    const granted = SetForegroundWindow(window) !== 0;
    for (let waitedMs = 0; granted && waitedMs < 200 && !GetForegroundWindow(); waitedMs += 10) Sleep(10);
    return window !== 0n && BigInt(GetForegroundWindow()) === window;
  }

  function bringForwardAttached(window: bigint): boolean {
    const inFront = GetForegroundWindow();
    const ours = GetCurrentThreadId();
    const theirs = GetWindowThreadProcessId(inFront, null);
    // Tied to a program that hangs, this thread would hang as well.
    const attached = theirs !== 0 && !IsHungAppWindow(inFront) && AttachThreadInput(ours, theirs, 1);
    try {
      return bringForward(window);
    } finally {
      if (attached) AttachThreadInput(ours, theirs, 0);
    }
  }
}

// The one demo that may be in progress, and the one operation that may be at work on it.

import type { DemoCompileSummary, DemoStateEvent } from "../../../shared/channels/clinic/learning.ts";
import { IPC } from "../../../shared/channels/index.ts";
import type { OverlayHandle } from "../../overlay/ownerHandle.ts";
import { broadcast } from "../../webApp/broadcast.ts";
import type { NarrationCapture } from "../narration/capture.ts";
import type { DemoRecorder } from "./engineCommands.ts";
import type { DemoFeed } from "./feed/DemoFeed.ts";
import type { DemoRepair, DemoTask } from "./formats/engineArguments.ts";
import type { DemoSessionDescriptor } from "./sessionFolder.ts";

export const OPERATION_IN_FLIGHT = "another teach-mode operation is in flight";
export const RECORDING_CANCELLED = "recording cancelled";
export const CONSENT_GONE = "recording stopped: shadow-learning consent missing or inactive";
const ERROR_MAX_CHARS = 300;

/** Breaks an operation off without a word to anybody: the program, or its engine, is going away. */
export const SHUT_DOWN = new Error(RECORDING_CANCELLED);
/** Breaks it off because teaching was switched off. */
export const SWITCHED_OFF = new Error(CONSENT_GONE);

/** Why no demo can be recorded just now: what is said then isn't meant for it. */
export class BadMoment extends Error {}
export const VISIT_RECORDED = new BadMoment("a visit is being recorded");
export const SCREEN_LOCKED = new BadMoment("the screen was locked");
export const FELL_ASLEEP = new BadMoment("the computer went to sleep");

export interface ActiveDemo extends DemoSessionDescriptor {
  pmsSlug: string;
  task: DemoTask;
  repair: DemoRepair | null;
  state: "recording" | "processing";
  startedAtMs: number;
  /** The zero of the recorder's clock. */
  sessionStartEpochMs: number;
  /** The program itself is ending the recorder, whose exit is then no failure. */
  stopRequested: boolean;
  recorder: DemoRecorder;
  /** Null for a silent demo. */
  capture: NarrationCapture | null;
  /** What the person says that doesn't get into the skill. */
  unheard: "all" | "the rest" | null;
  eventCount: number;
  feed: DemoFeed;
  overlay: OverlayHandle | null;
  leaveOverlay?: () => void;
}

export const demos = {
  active: null as ActiveDemo | null,
  /** The start, finish or discard that is under way, by what breaks it off. */
  opPending: null as AbortController | null,
  lastCompleted: null as { demoId: string; saved: DemoCompileSummary } | null,
};

/** While it runs, every other start, finish, save or discard is refused. */
export async function asOperation<T>(work: (operation: AbortController) => Promise<T>): Promise<T> {
  demos.opPending = new AbortController();
  try {
    return await work(demos.opPending);
  } finally {
    demos.opPending = null;
  }
}

/** From here on nothing that the person does or presses belongs to the demo. */
export function stopFollowing(demo: ActiveDemo): void {
  demo.stopRequested = true;
  demo.leaveOverlay?.();
  demo.feed.close();
}

export function emitState(demo: ActiveDemo, ending: Partial<DemoStateEvent> = {}): void {
  const { demoId, state, task, eventCount, startedAtMs } = demo;
  const micLevel = demo.capture?.micLevel() ?? null;
  const event = { demoId, state, taskName: task.displayName, eventCount, micLevel, startedAtMs };
  broadcast(IPC.EVENT_DEMO_STATE, { ...event, ...ending });
}

export function clampErrorText(text: string, cap = ERROR_MAX_CHARS): string {
  return text.slice(0, cap);
}

import type { StepOutcome } from "./stepOutcome.ts";

/** The routine jobs that a page may ask the agent for. */
export const POPULAR_TASK_IDS = [
  "sync-calendar",
  "find-overdue",
  "find-condition",
  "find-appointments",
  "write-note",
  "chart-write",
  "open-patient",
  "read-chart",
  "run-skill",
  "insurance-eligibility",
  "claim-status",
  "ledger-read",
  "do-task",
] as const;

/** Two more are the adapters' own. */
export type PopularTaskId = (typeof POPULAR_TASK_IDS)[number] | "read-record" | "identity-enrich";

/** Who wants a task done, and what for. */
export interface PopularTaskOptions {
  /** Nobody is asked anything at its end, and no correction is tried. */
  unattended?: boolean;
  /** A person was at the keyboard when the page asked. */
  humanAtInvoke?: boolean;
  /** Support asked for it. */
  remote?: boolean;
  /** A remote run that a person watches. */
  attended?: boolean;
  /** The correction whose check this run is. */
  trialPrefId?: string;
  trace?: PopularTaskTrace;
}

/** What a caller adds to the run's journal. */
export interface PopularTaskTrace {
  preSpawnLines?: string[];
  onRunId?(journalRunId: string): void;
  postRunLines?(run: {
    rows: Record<string, unknown>[];
    /** As the engine said it, if it did. */
    success?: boolean;
    partial?: boolean;
    exitCode: number | null;
    signal: string | null;
    timedOut: boolean;
    cancelled: boolean;
  }): string[];
}

export interface PopularTaskResult {
  success: boolean;
  /** A sentence for the person. */
  detail: string;
  taskId: PopularTaskId;
  partial: boolean;
  cancelled?: true;
  cancelReason?: "user" | "teach";
  /** It failed, and nobody knows how far it got: what it was to change may have been changed. */
  brokeOff?: true;
  /** The name on screen is not the one that was asked for. */
  perhapsAnothers?: true;
  rows?: Record<string, unknown>[];
  rowCount?: number;
  mode?: string;
  skill?: { trust: string; version: number; task_signature: string } | null;
  refusal_code?: "skill_absent";
  skillTaskSignature?: string | null;
  receiptId?: string | null;
  engine?: "current";
  expectedDate?: string;
  observedDateLabel?: string;
  dateVerified?: boolean;
  scheduleReadRefusal?: ScheduleReadRefusal;
  emptyDay?: "confirmed" | "unconfirmed";
  emptyDayChoice?: EmptyDayChoice;
}

/** What a person wants when the day holds no appointments. */
export type EmptyDayChoice = { kind: "day"; date: string } | { kind: "retry" } | { kind: "dismiss" };

/** Why the appointments seen on screen were withheld as unreadable. */
export interface ScheduleReadRefusal {
  refused: true;
  reason: "capture_too_wide" | "text_illegible" | "grid_not_found" | "schedule_too_narrow";
  captureWidth: number | null;
  downsampleRatio: number | null;
}

/** One event of a running job, for the page that started it. */
export type PopularTaskDelta = { runId: string } & RunDelta;

export type RunDelta =
  | { kind: "status"; text: string }
  | { kind: "done"; success: boolean }
  | { kind: "paused" | "resumed" | "question_resolved" }
  | { kind: "question"; question: string; options: string[] }
  | { kind: "step"; n: number; phase: "start" | "title"; title?: string }
  | { kind: "step"; n: number; phase: "end"; title?: string; outcome?: StepOutcome; summary?: string }
  | { kind: "thought"; text: string };

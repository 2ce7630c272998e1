/** Jobs for the agent, in their order and one at a time. They outlive a crash, and one that writes never runs twice. */

import { userDataPath } from "../../base/files/folders.ts";
import { log, messageOf } from "../../base/log.ts";
import { StoreLockedError, StorePersistError } from "./errors.ts";
import { type AgentJob, failedWith, type NewJob, queuedJob } from "./job.ts";
import { type JobFile, jobFile, sweepOrphans } from "./jobFile.ts";

const DEFAULT_LOCK_STALE_MS = 30_000;
const DEFAULT_MAX_ATTEMPTS = 3;
const DEFAULT_STUCK_RUNNING_MS = 15 * 60_000;
const INTERRUPTED_WRITE_ERROR = "interrupted mid-write; manual review required";
const STUCK_RUNNING_ERROR = "stuck running; manual review required";

interface QueueOptions {
  dbPath: string;
  lockStaleMs?: number;
  /** How often a job that only reads may be claimed. */
  maxAttempts?: number;
  stuckRunningMs?: number;
  recoverOnInit?: boolean;
}

interface JobFilter extends Partial<Pick<AgentJob, "pms_id" | "task_id" | "risk_class">> {
  status?: AgentJob["status"] | AgentJob["status"][];
}

interface Recovery {
  requeued: string[];
  failedForReview: string[];
  skipped?: true;
}

let scheduler: AgentScheduler | undefined;

export function getScheduler(): AgentScheduler {
  scheduler ??= new AgentScheduler({ dbPath: defaultJobStorePath() });
  return scheduler;
}

export function defaultJobStorePath(): string {
  return userDataPath("agenda", "agent-jobs.json");
}

/** Every call reads the file afresh, so a job that is handed out is the caller's own. */
export class AgentScheduler {
  readonly #file: JobFile;
  readonly #maxAttempts: number;
  readonly #stuckRunningMs: number;

  constructor({ dbPath, lockStaleMs, maxAttempts, stuckRunningMs, recoverOnInit = true }: QueueOptions) {
    this.#file = jobFile(dbPath, lockStaleMs ?? DEFAULT_LOCK_STALE_MS);
    this.#maxAttempts = maxAttempts ?? DEFAULT_MAX_ATTEMPTS;
    this.#stuckRunningMs = stuckRunningMs ?? DEFAULT_STUCK_RUNNING_MS;
    sweepOrphans(dbPath);
    try {
      if (recoverOnInit) this.recover();
    } catch (error) {
      if (!(error instanceof StorePersistError)) throw error;
      log("agenda", `recover skipped — ${messageOf(error)}`);
    }
  }

  enqueue(given: NewJob): AgentJob {
    const job = queuedJob(given);
    return this.#file.change((jobs, save) => {
      jobs.push(job);
      save();
      return job;
    });
  }

  /** Null while a job runs, when none waits, or when another process has the lock. */
  claimNext(): AgentJob | null {
    try {
      return this.#file.change((jobs, save) => {
        const stuck = jobs.filter((job) => this.#isStuck(job));
        for (const job of stuck) this.#requeueOrFail(job, STUCK_RUNNING_ERROR);
        const next = jobs.some(({ status }) => status === "running")
          ? null
          : jobs.find(({ status }) => status === "queued");
        if (next)
          Object.assign(next, { status: "running", started_at: new Date().toISOString(), attempts: next.attempts + 1 });
        if (next || stuck.length > 0) save();
        return next ?? null;
      });
    } catch (error) {
      if (error instanceof StoreLockedError) return null;
      throw error;
    }
  }

  complete(id: string, receipt: string | { id: string }): AgentJob {
    const receipt_id = typeof receipt === "string" ? receipt : receipt.id;
    return this.#end("complete", id, {
      status: "done",
      finished_at: new Date().toISOString(),
      receipt_id,
      error: null,
    });
  }

  fail(id: string, error: string): AgentJob {
    return this.#end("fail", id, failedWith(error));
  }

  list(filter: JobFilter = {}): AgentJob[] {
    return this.#file
      .read()
      .filter(
        (job) =>
          (!filter.status || [filter.status].flat().includes(job.status)) &&
          (["pms_id", "task_id", "risk_class"] as const).every(
            (field) => !filter[field] || filter[field] === job[field],
          ),
      );
  }

  get(id: string): AgentJob | null {
    return this.#file.read().find((job) => job.id === id) ?? null;
  }

  /** Takes every running job for one whose process has died. */
  recover(): Recovery {
    try {
      return this.#file.change((jobs, save) => {
        const recovery: Recovery = { requeued: [], failedForReview: [] };
        const spent = `read job exceeded maxAttempts (${this.#maxAttempts}); manual review required`;
        for (const job of jobs.filter(({ status }) => status === "running")) {
          this.#requeueOrFail(job, job.risk_class === "read" ? spent : INTERRUPTED_WRITE_ERROR);
          recovery[job.status === "queued" ? "requeued" : "failedForReview"].push(job.id);
        }
        save();
        return recovery;
      });
    } catch (error) {
      if (!(error instanceof StoreLockedError)) throw error;
      log("agenda", "recover skipped — store lock contended by another process");
      return { requeued: [], failedForReview: [], skipped: true };
    }
  }

  #isStuck({ status, started_at }: AgentJob): boolean {
    const age = Date.now() - Date.parse(started_at ?? "");
    return status === "running" && (Number.isNaN(age) || age > this.#stuckRunningMs);
  }

  /** Only a job that reads may be tried again: nobody knows how far a write has come. */
  #requeueOrFail(job: AgentJob, error: string): void {
    const mayRunAgain = job.risk_class === "read" && job.attempts < this.#maxAttempts;
    Object.assign(job, mayRunAgain ? { status: "queued", started_at: null } : failedWith(error));
  }

  #end(operation: string, id: string, fields: Partial<AgentJob>): AgentJob {
    return this.#file.change((jobs, save) => {
      const job = jobs.find((one) => one.id === id);
      if (!job) throw new Error(`AgentScheduler.${operation}: no job with id ${id}`);
      Object.assign(job, fields);
      save();
      return job;
    });
  }
}

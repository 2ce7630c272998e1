/*
 * Drives the job queue end to end against a real `jobs.json`, mostly through `AgentScheduler` and
 * once through `jobFile` directly. The tests compare what the queue answers with what then lies on
 * disk: the store, its lock, drafts and damaged copies. Crashes, lost locks and leftovers are
 * staged by opening a second scheduler on the same store, by moving the clock or by writing files
 * by hand. The last test uses two real processes, since contention and a kill can't be staged
 * within one.
 */
import { spawn, spawnSync } from "node:child_process";
import { once } from "node:events";
import { existsSync, readdirSync, readFileSync, utimesSync, writeFileSync } from "node:fs";
import { createInterface } from "node:readline";
import { afterEach, expect, it, vi } from "vitest";
import { PATIENCE_MS } from "../../../../test/patience.ts";
import { whileUnreadable } from "../../../../test/support/fileTrouble.ts";
import { freshHome } from "../../../../test/support/freshHome.ts";
import { AgentScheduler } from "./AgentScheduler.ts";
import { StoreLockedError, StorePersistError } from "./errors.ts";
import type { NewJob } from "./job.ts";
import { jobFile } from "./jobFile.ts";

const inHome = freshHome();
// `vi.setSystemTime` replaces the clock even without fake timers, so it has to be put back or
// later tests would judge ages by the shifted time.
afterEach(() => void vi.useRealTimers());

const path = () => inHome("jobs.json");
const open = (recoverOnInit = true) => new AgentScheduler({ dbPath: path(), recoverOnInit });
const read: NewJob = { pms_id: "opendental", task_id: "read-chart", risk_class: "read" };

it("runs jobs in their order, one at a time", () => {
  const queue = open();
  expect(() => queue.enqueue({ ...read, task_id: "" })).toThrow("invalid job — task_id: ");
  const [first, second] = [queue.enqueue(read), queue.enqueue({ ...read, params: { day: "today" } })];
  // The second claim gets null although a job is queued, because the first is still running.
  expect([queue.claimNext()?.id, queue.claimNext()]).toEqual([first.id, null]);
  expect(queue.complete(first.id, { id: "rcpt_1" })).toMatchObject({
    status: "done",
    receipt_id: "rcpt_1",
    attempts: 1,
  });
  // An empty status list matches no job; it doesn't mean "no filter".
  expect([queue.list({ status: ["queued", "running"] }), queue.list({ status: [] })]).toEqual([[second], []]);
  expect(() => queue.fail("job_x", "")).toThrow("AgentScheduler.fail: no job with id job_x");
  expect(readFileSync(path(), "utf8")).toBe(JSON.stringify({ version: 1, jobs: queue.list() }, null, 2));
  // Neither a lock nor a draft stays: the lock is deleted on release, and the draft is renamed
  // into the store.
  expect(readdirSync(inHome())).toEqual(["jobs.json"]);
});

it.each([
  ["a crash", () => open(), "read job exceeded maxAttempts (3)", "interrupted mid-write"],
  ["a quarter of an hour", () => vi.setSystemTime(Date.now() + 16 * 60_000), "stuck running", "stuck running"],
])("after %s tries a read again, twice, and a write never", (_, interrupt, ...errors) => {
  const queue = open();
  const [reading, writing] = [queue.enqueue(read), queue.enqueue({ ...read, risk_class: "low_risk_write" })];
  // Rounds 1 to 3 claim the read, which each interruption puts back in the queue. The fourth
  // interruption finds its three attempts used up and fails it, so the write gets its turn. The
  // fifth fails the write at once, because it may have been half done, and nothing is left to
  // claim.
  const claimed = [1, 2, 3, 4, 5].map(() => {
    interrupt();
    return queue.claimNext()?.id;
  });
  expect(claimed).toEqual([reading.id, reading.id, reading.id, writing.id, undefined]);
  expect(queue.list().map(({ error }) => error)).toEqual(errors.map((error) => `${error}; manual review required`));
});

it("keeps for review what is damaged and may have been at work", () => {
  const jobs = [
    null,
    7,
    [],
    { status: "queued" },
    { status: "running" },
    { ...read, id: "a", status: "paused", risk_class: "odd" },
  ];
  writeFileSync(path(), JSON.stringify({ jobs }));
  // The array must match in length too, so the first four entries are dropped. A running record
  // without an id gets one made up, and an unknown risk class counts as the highest.
  expect(open().list()).toMatchObject([
    {
      id: expect.stringMatching(/^job_corrupt_/),
      status: "failed",
      error: "corrupt running record; manual review required",
    },
    { id: "a", status: "failed", risk_class: "high_risk_write", error: "corrupt status; manual review required" },
  ]);
});

it("copies a damaged store aside, and leaves one that can't be read as it is", () => {
  writeFileSync(path(), '{"jobs": 7}');
  const job = open().enqueue(read);
  expect(readFileSync(`${path()}.damaged`, "utf8")).toBe('{"jobs": 7}');
  whileUnreadable(path(), () => {
    const queue = open();
    expect(queue.list()).toEqual([]);
    // Reading falls back to an empty queue, but a change must not: saving from that fallback would
    // replace the jobs that are still in the file.
    expect(() => queue.enqueue(read)).toThrow(StorePersistError);
  });
  expect(open().list()).toEqual([job]);
});

it("respects a living holder's lock, and takes one that is dead, old or empty", () => {
  const queue = open();
  const lockedBy = (pid: number, age = 0) => JSON.stringify({ pid, ts: Date.now() - age, nonce: "theirs" });
  // `spawnSync` returns after its child has ended, so that pid is gone. The parent process lives,
  // so its lock falls only by age, and an empty body has no time stamp to go by.
  for (const stale of [lockedBy(spawnSync("true").pid), lockedBy(process.ppid, 31_000), ""]) {
    writeFileSync(`${path()}.lock`, stale);
    queue.enqueue(read);
  }
  // A stamp one minute ahead gives a negative age, which is never over the limit, so the living
  // holder keeps its lock.
  writeFileSync(`${path()}.lock`, lockedBy(process.ppid, -60_000));
  expect(() => queue.enqueue(read)).toThrow(StoreLockedError);
  expect([queue.claimNext(), queue.recover().skipped, queue.list().length]).toEqual([null, true, 3]);
});

it("writes nothing once its lock was taken, and leaves that lock to its new holder", () => {
  const change = (_: unknown, save: () => void) => {
    writeFileSync(`${path()}.lock`, '{"nonce": "theirs"}');
    save();
  };
  expect(() => jobFile(path(), 30_000).change(change)).toThrow("lock ownership lost mid-mutation");
  // The draft is written before the lock is checked, so this also shows that the failed save
  // removed it.
  expect(readdirSync(inHome())).toEqual(["jobs.json.lock"]);
});

it("sweeps what killed processes left, once it is old", () => {
  const names = ["jobs.json.1.2.a.tmp", "jobs.json.lock.reap.a", "other.tmp", "jobs.json.young.tmp"];
  for (const name of names) writeFileSync(inHome(name), "");
  // `other.tmp` is made old as well, so that only its name can be what saves it.
  for (const name of names.slice(0, 3)) utimesSync(inHome(name), 1, 1);
  open(false);
  expect(names.map((name) => existsSync(inHome(name)))).toEqual([false, false, true, true]);
});

it("loses no accepted job between two processes, one of which is killed", async () => {
  const enqueueOn = `
    import { writeSync } from "node:fs";
    import { setTimeout as sleep } from "node:timers/promises";
    import { AgentScheduler } from "${new URL("./AgentScheduler.ts", import.meta.url)}";
    const queue = new AgentScheduler({ dbPath: process.argv[1], lockStaleMs: 10_000 });
    for (let accepted = 0; accepted < Number(process.argv[2]); await sleep(1)) {
      try {
        writeSync(1, queue.enqueue(${JSON.stringify(read)}).id + "\\n");
        accepted += 1;
      } catch (error) {
        if (error.code !== "STORE_LOCKED") throw error;
      }
    }`;
  const accepted: string[] = [];
  const start = (jobs: number, killedAfter?: number) => {
    const child = spawn(process.execPath, ["--input-type=module", "-e", enqueueOn, path(), String(jobs)], {
      timeout: PATIENCE_MS,
    });
    // Counts this child's lines alone, as `accepted` is shared by both.
    let own = 0;
    createInterface(child.stdout).on("line", (id) => {
      accepted.push(id);
      own += 1;
      if (own === killedAfter) child.kill("SIGKILL");
    });
    // Waits for "close" rather than "exit", since output may still be in the pipe when the process
    // ends.
    return once(child, "close");
  };
  expect(await Promise.all([start(Number.POSITIVE_INFINITY, 40), start(150)])).toEqual([
    [null, "SIGKILL"],
    [0, null],
  ]);
  const stored = new Set(
    open(false)
      .list()
      .map(({ id }) => id),
  );
  // Checked one way only: a kill between the save and the printing of the id leaves a stored job
  // that nobody heard of.
  expect(accepted.filter((id) => !stored.has(id))).toEqual([]);
});

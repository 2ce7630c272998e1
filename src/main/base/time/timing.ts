/** Races work against a time limit that never keeps the process alive. */
export async function withTimeout<T>(work: Promise<T>, ms: number, message: string): Promise<T> {
  let timer: NodeJS.Timeout | undefined;
  const limit = new Promise<never>((_, reject) => {
    timer = setTimeout(() => reject(new Error(message)), ms).unref();
  });
  try {
    return await Promise.race([work, limit]);
  } finally {
    clearTimeout(timer);
  }
}

/** What the work answers in that time; `otherwise` when it is late, or fails. It goes on all the same. */
export function within<T, const U>(work: Promise<T>, ms: number, otherwise: U): Promise<T | U> {
  return withTimeout(work, ms, "too late").catch(() => otherwise);
}

/** Whether the work was done in that time. */
export function doneWithin(work: Promise<unknown>, ms: number): Promise<boolean> {
  const done = work.then(() => true);
  return within(done, ms, false);
}

/** Stops waiting for the work, with the signal's reason as failure, as soon as that is aborted. */
export function unlessAborted<T>(work: Promise<T>, signal: AbortSignal): Promise<T> {
  return new Promise((resolve, reject) => {
    const abort = () => reject(signal.reason);
    if (signal.aborted) abort();
    signal.addEventListener("abort", abort);
    work.then(resolve, reject).finally(() => signal.removeEventListener("abort", abort));
  });
}

/** A wait that doesn't keep the process alive. */
export function pause(ms: number): Promise<void> {
  return new Promise((resolve) => setTimeout(resolve, ms).unref());
}

/** Calls at a fixed pace without keeping the process alive; answers how to stop. */
export function every(ms: number, call: () => void): () => void {
  const timer = setInterval(call, ms).unref();
  return () => clearInterval(timer);
}

/** A timer that is set for longer fires at once. */
const LONGEST_TIMER_MS = 2 ** 31 - 1;

/** Calls at that time, however far off, and never before this turn has ended; answers how to call it off. */
export function at(timeMs: number, call: () => void): () => void {
  let timer: NodeJS.Timeout;
  const wait = () => {
    const left = Math.max(0, timeMs - Date.now());
    timer = left > LONGEST_TIMER_MS ? setTimeout(wait, LONGEST_TIMER_MS) : setTimeout(call, left);
  };
  wait();
  return () => clearTimeout(timer);
}

/** Stops the whole process for a moment, between two tries of a synchronous file call. */
export function blockFor(ms: number): void {
  Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0, ms);
}

// Nobody who tries the program waits an hour for its next look at the world. Once this is imported, its long timers
// are known, and can be brought forward.

/** Shorter ones are the time limits of work that is going on. */
const SHORTEST_MS = 60_000;

interface Planned {
  dueAt: number;
  /** Set for one that repeats. */
  everyMs?: number;
  call(): void;
}

const planned = new Map<unknown, Planned>();

/** Each timer that is due within this time fires now, once. */
export function hurry(ms: number): void {
  const due = [...planned].filter(([, { dueAt }]) => dueAt <= performance.now() + ms);
  for (const [timer, { everyMs, call }] of due.sort(([, a], [, b]) => a.dueAt - b.dueAt)) {
    // One that came before may have called it off.
    if (!planned.has(timer)) continue;
    if (everyMs) (timer as NodeJS.Timeout).refresh();
    else clearTimeout(timer as NodeJS.Timeout);
    call();
  }
}

globalThis.setTimeout = noting(setTimeout, false);
globalThis.setInterval = noting(setInterval, true);
globalThis.clearTimeout = forgetting(clearTimeout);
globalThis.clearInterval = forgetting(clearInterval);

function noting<Set extends typeof setInterval>(set: Set, repeats: boolean): Set {
  return new Proxy(set, {
    apply(_set, _self, [work, ms, ...values]) {
      if (!(ms >= SHORTEST_MS)) return set(work, ms, ...values);
      const plan: Planned = {
        dueAt: performance.now() + ms,
        everyMs: repeats ? ms : undefined,
        call() {
          if (repeats) plan.dueAt = performance.now() + ms;
          else planned.delete(timer);
          work(...values);
        },
      };
      const timer = set(plan.call, ms);
      planned.set(timer, plan);
      return timer;
    },
  });
}

function forgetting(clear: typeof clearTimeout): typeof clearTimeout {
  return (timer) => {
    planned.delete(timer);
    clear(timer);
  };
}

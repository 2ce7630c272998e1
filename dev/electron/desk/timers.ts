// Once this is imported, the program's timers are known. Nobody who tries it waits an hour for its next look at the
// world, so long ones can be brought forward; and one that has been forgotten can be found.

/** Shorter ones are the time limits of work that is going on. */
const SHORTEST_TO_HURRY_MS = 60_000;

interface Planned {
  ms: number;
  repeats: boolean;
  dueAt: number;
  work(...values: unknown[]): void;
  call(): void;
}

const planned = new Map<unknown, Planned>();

/** Each long timer that is due within this time fires now, once. */
export function hurry(withinMs: number): void {
  const isDue = ({ ms, dueAt }: Planned) => ms >= SHORTEST_TO_HURRY_MS && dueAt <= performance.now() + withinMs;
  const due = [...planned].filter(([, plan]) => isDue(plan));
  for (const [timer, { repeats, call }] of due.sort(([, a], [, b]) => a.dueAt - b.dueAt)) {
    // One that came before may have called it off.
    if (!planned.has(timer)) continue;
    if (repeats) (timer as NodeJS.Timeout).refresh();
    else clearTimeout(timer as NodeJS.Timeout);
    call();
  }
}

/** Those that are still to fire, each by the beginning of what it will call. */
export function pendingTimers(): string[] {
  return [...planned.values()].map(({ work }) => String(work).replace(/\s+/g, " ").slice(0, 120));
}

globalThis.setTimeout = noting(setTimeout, false);
globalThis.setInterval = noting(setInterval, true);
globalThis.clearTimeout = forgetting(clearTimeout);
globalThis.clearInterval = forgetting(clearInterval);

function noting<Set extends typeof setInterval>(set: Set, repeats: boolean): Set {
  return new Proxy(set, {
    apply(_set, _self, [work, ms, ...values]) {
      const plan: Planned = {
        ms,
        repeats,
        dueAt: performance.now() + ms,
        work,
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

// Once this is imported, the program's timers are known. Nobody who tries it waits an hour for its next look at the
// world, so long ones can be brought forward; no test races a pane of two seconds, so short ones can be drawn out; and
// one that has been forgotten can be found.
import { noteCallers } from "./callers.ts";

/** Shorter ones are the time limits of work that is going on. */
const SHORTEST_TO_HURRY_MS = 60_000;
/** Shorter ones set the pace of work that is going on. */
const SHORTEST_TO_SLOW_MS = 1000;
const LOOK_AGAIN_MS = 100;
/** Its timers are those of whoever called it. */
const TIMING = /\/timing\.ts$/;

interface Planned {
  ms: number;
  repeats: boolean;
  setAt: number;
  dueAt: number;
  callers?(): string[];
  work(...values: unknown[]): void;
  call(): void;
}

const planned = new Map<unknown, Planned>();
const leastMs: Record<string, number> = JSON.parse(process.env.STAND_IN_SLOW_TIMERS ?? "{}");
const unnotedTimeout = setTimeout;

/** The timers that each of these source files has set, or will set, take at least that long. With 0 they are on time. */
export function slow(leastMsByFile: Record<string, number>): void {
  Object.assign(leastMs, leastMsByFile);
}

/** Each long timer that is due within this time fires now, once; none that is slowed. */
export function hurry(withinMs: number): void {
  const isDue = ({ ms, dueAt }: Planned) => ms >= SHORTEST_TO_HURRY_MS && dueAt <= performance.now() + withinMs;
  const due = [...planned].filter(([, plan]) => isDue(plan) && !isSlowed(plan));
  for (const [timer, { repeats, call }] of due.sort(([, a], [, b]) => a.dueAt - b.dueAt)) {
    // One that came before may have called it off.
    if (!planned.has(timer)) continue;
    if (repeats) (timer as NodeJS.Timeout).refresh();
    else clearTimeout(timer as NodeJS.Timeout);
    call();
  }
}

/** Those that are still to fire, each by the beginning of what it will call; a pause, which has no text, by its length. */
export function pendingTimers(): string[] {
  return [...planned.values()].map(({ work, ms }) => {
    const text = String(work).replace(/\s+/g, " ");
    return text.endsWith("{ [native code] }") ? `a pause of ${ms} ms` : text.slice(0, 120);
  });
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
        setAt: performance.now(),
        dueAt: performance.now() + ms,
        callers: ms >= SHORTEST_TO_SLOW_MS ? noteCallers() : undefined,
        work,
        call() {
          if (repeats) plan.dueAt = performance.now() + ms;
          else planned.delete(timer);
          work(...values);
        },
      };
      const runOut = () => {
        if (!planned.has(timer)) return;
        if (!isSlowed(plan)) plan.call();
        // One that repeats only misses its turn.
        else if (!repeats) unnotedTimeout(runOut, LOOK_AGAIN_MS).unref();
      };
      const timer = set(runOut, ms);
      planned.set(timer, plan);
      return timer;
    },
  });
}

function isSlowed({ setAt, callers }: Planned): boolean {
  const age = performance.now() - setAt;
  if (!Object.values(leastMs).some((ms) => age < ms)) return false;
  return age < (leastMs[callers?.().find((file) => !TIMING.test(file)) ?? ""] ?? 0);
}

function forgetting(clear: typeof clearTimeout): typeof clearTimeout {
  return (timer) => {
    planned.delete(timer);
    clear(timer);
  };
}

import { within } from "../../base/time/timing.ts";

// The part of the web app that carries incidents and remote commands. What is broadcast before it listens is lost.

const listening = Promise.withResolvers<true>();
let mountedAtMs = 0;

/** The relay has said that it listens. */
export function noteRelayMounted(nowMs = Date.now()): void {
  mountedAtMs = nowMs;
  listening.resolve(true);
}

/** When it said so last; 0 while it never has. */
export function relayMountedAtMs(): number {
  return mountedAtMs;
}

/** True as soon as the relay listens, false when it doesn't in time. */
export function waitForRelay(maxWaitMs: number): Promise<boolean> {
  return within(listening.promise, maxWaitMs, false);
}

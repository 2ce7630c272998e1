import { within } from "../../base/time/timing.ts";

// The part of the web app that carries incidents and remote commands. What is broadcast before it listens is lost.

const listening = Promise.withResolvers<true>();

/** The relay has said that it listens. */
export function noteRelayMounted(): void {
  listening.resolve(true);
}

/** True as soon as the relay listens, false when it doesn't in time. */
export function waitForRelay(maxWaitMs: number): Promise<boolean> {
  return within(listening.promise, maxWaitMs, false);
}

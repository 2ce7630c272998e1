// What a run learns from the call that it is part of, through any adapter and every wait on the way.
import { AsyncLocalStorage } from "node:async_hooks";

const rendererInvoke = new AsyncLocalStorage<true>();
const ownStop = new AsyncLocalStorage<AbortSignal>();

/** A run that begins inside a page's request counts as started by a person. */
export function runAsRendererInvoke<T>(work: () => T): T {
  return rendererInvoke.run(true, work);
}

export function isRendererInvokeActive(): boolean {
  return rendererInvoke.getStore() === true;
}

/** `stop` ends the run that this work begins, and no other. */
export function runStoppedBy<T>(stop: AbortSignal, work: () => T): T {
  return ownStop.run(stop, work);
}

export function callersStop(): AbortSignal | undefined {
  return ownStop.getStore();
}

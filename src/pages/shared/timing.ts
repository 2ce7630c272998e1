export function pause(ms: number): Promise<void> {
  return new Promise((resolve) => setTimeout(resolve, ms));
}

/** What the work answers in that time; null when it is late. It goes on all the same. */
export function within<T>(work: Promise<T>, ms: number): Promise<T | null> {
  return Promise.race([work, pause(ms).then(() => null)]);
}

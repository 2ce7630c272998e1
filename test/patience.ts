/**
 * How long a test waits for one thing that is bound to come. It only keeps a broken test from waiting for ever: on a
 * machine whose every core is busy, a step of a second may take sixty.
 */
export const PATIENCE_MS = 120_000;

const realTimeout = setTimeout;
const realNow = performance.now.bind(performance);

/** Asks again until there is an answer, without moving the program's clock. */
export async function until<T>(ask: () => T | Promise<T>): Promise<NonNullable<T>> {
  for (const start = realNow(); realNow() - start < PATIENCE_MS; ) {
    const answer = await ask();
    if (answer) return answer;
    await new Promise((resolve) => realTimeout(resolve, 20));
  }
  throw new Error(`Waited in vain for ${ask}`);
}

/**
 * How long a test waits for one thing that is bound to come. It only keeps a broken test from waiting for ever: on a
 * machine whose every core is busy, a step of a second may take sixty.
 */
export const PATIENCE_MS = 120_000;

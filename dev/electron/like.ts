import type { EventEmitter } from "node:events";

/**
 * What a stand-in shares with the real thing has the real thing's type. Its own classes stand where Electron's are
 * named, and are left apart.
 */
export type Like<Real, Own, Apart extends PropertyKey = never> = Pick<
  Real,
  Exclude<keyof Real & keyof Own, keyof EventEmitter | Apart>
>;

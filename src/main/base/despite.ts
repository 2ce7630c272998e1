import { log, messageOf } from "./log.ts";

/** Calls a listener whose failure must not take the caller down: it is logged, after these words, and that is all. */
export function despite(tag: string, failure: string, call: () => void): void {
  try {
    call();
  } catch (error) {
    log(tag, `${failure}: ${messageOf(error)}`);
  }
}

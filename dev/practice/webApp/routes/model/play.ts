import type { Reply } from "./reply.ts";

/** How the practice's model answers one sample question, when no test has told it what to say. */
export interface Play {
  question: string;
  /** One reply a round. Each is given the last tool result: its JSON, `{ list }` or `{ error }`. */
  // biome-ignore lint/suspicious/noExplicitAny: each play knows what its own tools answer
  rounds: ((result: any) => Reply)[];
}

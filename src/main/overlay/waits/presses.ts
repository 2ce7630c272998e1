import { EventEmitter } from "node:events";

/** What a person pressed on the overlay, or asked of it from another page. Every wait that is armed hears it. */
export const presses = new EventEmitter<{
  retry: [];
  dismiss: [];
  finish: [];
  cancel: [];
  answer: [choice: string];
  verdict: [verdict: "approved" | "refine" | "dismissed"];
}>().setMaxListeners(0);

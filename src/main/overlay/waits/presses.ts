import { EventEmitter } from "node:events";

/** What a person pressed on the overlay, or asked of it from another page. Every wait that is armed hears it. */
export const presses = new EventEmitter<{
  retry: [pressedOnOverlay?: boolean];
  dismiss: [pressedOnOverlay?: boolean];
  finish: [];
  cancel: [];
  answer: [choice: string, pressedOnOverlay?: boolean];
  verdict: [verdict: "approved" | "refine" | "dismissed"];
  /** The window is gone, and no other has taken its place. */
  closed: [];
}>().setMaxListeners(0);

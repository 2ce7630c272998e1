import { port } from "../base/port.ts";

/** Whether the overlay shows a failed run that a person can correct. */
export const canOfferFix = port<[], boolean>(() => false);

/** Asks on the overlay what should have been done; whether it could. */
export const offerFixOnOverlay = port<[], Promise<boolean>>(async () => false);

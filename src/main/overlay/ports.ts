import { port } from "../base/port.ts";

/** Takes what a person wants to teach about a failed run. */
export interface CorrectionFlow {
  canOfferFix(): boolean;
  /** Asks on the overlay what should have been done; whether it could. */
  offerFixOnOverlay(): Promise<boolean>;
}

/** Null while nothing can take a correction: no button offers one then. */
export const correctionFlow = port<[], CorrectionFlow | null>(() => null);

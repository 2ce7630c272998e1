import { port } from "../base/port.ts";

/** Why the program must leave the person and the screen alone; null when nothing speaks against it. */
export const screenBusy = port<[], string | null>(() => null);
/** Whether a page of the web app records a visit or does work that must not be cut short. */
export const pageClaimsBusy = port<[], boolean>(() => false);

import { port } from "../base/port.ts";

/** Brings the web app before the person, who has clicked on the note that a start failed. */
export const showMainWindowForStart = port<[], void>(() => {});

import { inflightChildCount } from "./engine/run/children.ts";
import { screenBusy } from "./shell/busy.ts";

/** Every question that a room asks upwards, and who answers it. */
export function connectRooms(): void {
  screenBusy.connect(() => (inflightChildCount() > 0 ? "run" : null));
}

/*
 * Shows how many outcomes wait in the program's queue, and on request notes each one and then
 * acknowledges them. Peeking is kept apart from removal, so opening the area changes nothing.
 */
import { byId } from "../../../../../../src/pages/shared/page.ts";
import type { Area } from "../../Area.ts";
import { note, onPress, say, tarnel } from "../../parts.ts";

/** The real web app takes these by itself and sends them to the maker. */
export function fleetEvents(area: Area): void {
  area.section(`
    <div class="bar">
      <h2>Outcomes for the fleet</h2>
      <button id="take-events" type="button">Take them</button>
    </div>
    <p id="fleet-events" role="status"></p>`);
  const status = byId("fleet-events");
  area.whenOpened(async () => say(status, `${(await tarnel.fleetPeekEvents()).events.length} waiting.`));
  onPress(byId("take-events"), status, async () => {
    const { events } = await tarnel.fleetPeekEvents();
    for (const { task_id, source, code } of events) note(`Outcome of ${task_id ?? source}: ${code}`);
    // Acknowledges just the ids noted above, so an outcome that arrives in between isn't among
    // those removed.
    const { removed } = await tarnel.fleetAckEvents(events.map(({ event_id }) => event_id));
    say(status, `${removed} taken.`);
  });
}

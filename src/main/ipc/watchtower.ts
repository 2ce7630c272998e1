import { noteRelayMounted } from "../watchtower/crashes/relay.ts";
import { tarnelMachineLabel } from "../watchtower/incidents/incident.ts";
import { handle } from "./handle.ts";

export function handleWatchtowerRequests(): void {
  handle({
    // The web app's relay asks this first, so the question also tells that it listens.
    WATCHTOWER_MACHINE_LABEL: () => {
      noteRelayMounted();
      return tarnelMachineLabel();
    },
  });
}

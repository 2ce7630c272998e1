import { handleWatchtowerCommand } from "../../remote/command.ts";
import { noteRelayMounted } from "../../watchtower/crashes/relay.ts";
import { tarnelMachineLabel } from "../../watchtower/incidents/incident.ts";
import { handle } from "../handle.ts";

export function handleWatchtowerRequests(): void {
  handle({
    // The schema lets none pass without one of the two ids.
    WATCHTOWER_COMMAND: ({ $id, commandId = "", verb, args = null, expires_at = null }) =>
      handleWatchtowerCommand({ commandId: $id ?? commandId, verb, args, expiresAt: expires_at }),
    // The web app's relay asks this first, so the question also tells that it listens.
    WATCHTOWER_MACHINE_LABEL: () => {
      noteRelayMounted();
      return tarnelMachineLabel();
    },
  });
}

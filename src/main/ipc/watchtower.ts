import { IPC } from "../../shared/channels/index.ts";
import { noteRelayMounted } from "../watchtower/crashes/relay.ts";
import { tarnelMachineLabel } from "../watchtower/incidents/incident.ts";
import { handle } from "./handle.ts";

export function registerWatchtowerHandlers(): void {
  // The web app's relay asks this first, so the question also tells that it listens.
  handle(IPC.WATCHTOWER_MACHINE_LABEL, () => {
    noteRelayMounted();
    return tarnelMachineLabel();
  });
}

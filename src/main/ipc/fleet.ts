import { ackFleetEvents, peekFleetEvents } from "../watchtower/fleetQueue.ts";
import { handle } from "./handle.ts";

export function handleFleetRequests(): void {
  handle({
    FLEET_PEEK_EVENTS: ({ max }) => peekFleetEvents(max),
    FLEET_ACK_EVENTS: ({ ids }) => ackFleetEvents(ids),
  });
}

// The room listener as the rest of the program knows it.
import type { RoomListenerStatus } from "../../shared/channels/clinic/roomListener.ts";
import { messageOf } from "../base/log.ts";
import {
  isRoomListenerEnabled,
  RoomListenerController,
  type RoomListenerDiagnostics,
} from "./RoomListenerController.ts";
import { roomLog } from "./roomLog.ts";

let controller: RoomListenerController | null = null;

/** Start-up goes on without a listener that fails. */
export function startRoomListener(): void {
  if (controller) return;
  try {
    controller = new RoomListenerController();
    controller.start();
  } catch (error) {
    roomLog(`failed to start: ${messageOf(error)}`);
  }
}

export function stopRoomListener(): void {
  controller?.dispose();
  controller = null;
}

/** The switch takes effect now, not at the next tick. */
export function syncRoomListenerWithSettings(): void {
  if (controller && controller.status().enabled !== isRoomListenerEnabled()) controller.tick();
}

export function getRoomListenerStatus(): RoomListenerStatus {
  if (!isRoomListenerEnabled()) return { enabled: false, state: "off" };
  const status = controller?.status();
  return status?.enabled ? status : { enabled: true, state: "idle" };
}

export function getRoomListenerDiagnostics(): RoomListenerDiagnostics | null {
  return controller?.diagnostics() ?? null;
}

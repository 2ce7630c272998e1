import type { SentOn } from "../shared/channels/index.ts";
import { ask, hear } from "./wire.ts";

/** Diagnostics, the room's microphone, and updates. */
export const operations = {
  watchtowerCommand: (command: SentOn<"tarnel:watchtower:command">) => ask("tarnel:watchtower:command", command),
  getWatchtowerMachineLabel: () => ask("tarnel:watchtower:machineLabel"),
  onWatchtowerIncident: hear("tarnel:event:watchtowerIncident"),
  onWatchtowerCommandResult: hear("tarnel:event:watchtowerCommandResult"),
  onWatchtowerBundleReady: hear("tarnel:event:watchtowerBundleReady"),
  onCuaRunFailed: hear("tarnel:event:cuaRunFailed"),

  onRoomListenerStartRequested: hear("tarnel:roomListener:startRequested"),
  onRoomListenerCheckRequested: hear("tarnel:roomListener:checkRequested"),
  onRoomListenerCheckCancelled: hear("tarnel:roomListener:checkCancelled"),
  reportRoomListenerStart: ({ requestId, ok, reason }: SentOn<"tarnel:roomListener:startResult">) =>
    ask("tarnel:roomListener:startResult", { requestId, ok, reason }),
  reportRoomListenerCheck: (report: SentOn<"tarnel:roomListener:checkResult">) => {
    const { requestId, verdict, unavailable, words, seconds } = report;
    return ask("tarnel:roomListener:checkResult", { requestId, verdict, unavailable, words, seconds });
  },
  getRoomListenerStatus: () => ask("tarnel:roomListener:status"),
  micGuardStatus: () => ask("tarnel:micGuard:status"),

  updateNow: () => ask("tarnel:update:now"),
  getTarnelWhatsNew: () => ask("tarnel:update:whatsNew:get"),
  dismissTarnelWhatsNew: (toVersion?: string) => ask("tarnel:update:whatsNew:dismiss", { toVersion }),
  getCuaVersion: () => ask("tarnel:cua:version:get"),
  getCuaWhatsNew: () => ask("tarnel:cua:whatsNew:get"),
  dismissCuaWhatsNew: (toVersion?: string) => ask("tarnel:cua:whatsNew:dismiss", { toVersion }),
};

import { getRoomListenerStatus } from "../../listener/listening.ts";
import { getMicGuardStatus } from "../../listener/micGuard/micGuard.ts";
import { receiveRoomListenerCheckResult } from "../../listener/relay/check.ts";
import { receiveRoomListenerStartResult } from "../../listener/relay/start.ts";
import { noteRoomStartHandedOff } from "../../webApp/claims/recordingClaims.ts";
import { handle } from "../handle.ts";

export function handleRoomRequests(): void {
  handle({
    REPORT_ROOM_LISTENER_START: (report, page) => {
      receiveRoomListenerStartResult(report, page.id);
      // A report that comes too late still means that the page records.
      if (report.ok) noteRoomStartHandedOff();
    },
    REPORT_ROOM_LISTENER_CHECK: (report, page) => {
      receiveRoomListenerCheckResult(report, page.id);
    },
    GET_ROOM_LISTENER_STATUS: () => getRoomListenerStatus(),
    MIC_GUARD_STATUS: () => getMicGuardStatus(),
  });
}

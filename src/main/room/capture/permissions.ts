// The capture page has a session of its own, in which it gets the microphone and nobody gets anything else.
import { session, type WebContents } from "electron";
import { ownPageUrl, serveOwnPages } from "../../webApp/ownPages.ts";
import { roleOf } from "../../webApp/windows.ts";

/** Without "persist:" before it, nothing of it reaches the disk. */
export const ROOM_LISTENER_PARTITION = "corvane-room-listener";
export const CAPTURE_PAGE_URL = ownPageUrl("roomListener");

let installed = false;

export function installRoomListenerPermissions(): void {
  if (installed) return;
  const pages = session.fromPartition(ROOM_LISTENER_PARTITION);
  pages.setPermissionRequestHandler((page, permission, decide, details) => {
    const mediaTypes = ("mediaTypes" in details && details.mediaTypes) || [];
    const url = details.requestingUrl || page.getURL();
    decide(roomListenerMayRequest({ ourWindow: isCapturePage(page), permission, mediaTypes, url }));
  });
  pages.setPermissionCheckHandler((page, permission, _origin, { mediaType }) =>
    roomListenerMayCheck({ ourWindow: isCapturePage(page), permission, mediaType }),
  );
  pages.setDevicePermissionHandler(() => false);
  serveOwnPages(pages);
  installed = true;
}

interface Asking {
  ourWindow: boolean;
  permission: string;
}

export function roomListenerMayRequest({ mediaTypes, url, ...asking }: Asking & { mediaTypes: string[]; url: string }) {
  const allowed = (mediaType: string) => roomListenerMayCheck({ ...asking, mediaType });
  return url === CAPTURE_PAGE_URL && mediaTypes.length > 0 && mediaTypes.every(allowed);
}

function roomListenerMayCheck({ ourWindow, permission, mediaType }: Asking & { mediaType?: string }): boolean {
  return ourWindow && permission === "media" && mediaType === "audio";
}

const isCapturePage = (page: WebContents | null) => page !== null && roleOf(page) === "room-listener";

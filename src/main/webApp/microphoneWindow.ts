// A hidden window whose page holds the microphone. It has a session of its own, in which nobody gets anything else.
import { app, type BrowserWindow, session, type WebContents } from "electron";
import type { WindowRole } from "../../shared/channels/channel.ts";
import { ownPageUrl, serveOwnPages } from "./ownPages.ts";
import { openWindow } from "./programWindow.ts";
import { liveWindows, roleOf } from "./windows.ts";

export interface MicrophonePage {
  role: WindowRole;
  page: string;
  title: string;
  /** Without "persist:" before it, nothing of it reaches the disk. */
  partition: string;
  pageApi: string | null;
  /** The one place to which it may open a socket. */
  socketOrigin?: string;
}

const guarded = new Set<string>();

/** The caller loads the page. */
export function openMicrophoneWindow(wanted: MicrophonePage): BrowserWindow {
  guardPartition(wanted);
  const window = openWindow(
    wanted.role,
    {
      title: wanted.title,
      show: false,
      width: 1,
      height: 1,
      skipTaskbar: true,
      focusable: false,
      resizable: false,
      minimizable: false,
      maximizable: false,
      fullscreenable: false,
      webPreferences: {
        partition: wanted.partition,
        backgroundThrottling: false,
        autoplayPolicy: "no-user-gesture-required",
        spellcheck: false,
      },
    },
    wanted.pageApi,
  );
  const page = window.webContents;
  window.on("page-title-updated", (event) => event.preventDefault());
  page.setAudioMuted(true);
  page.setWindowOpenHandler(() => ({ action: "deny" }));
  page.on("will-navigate", (event) => event.preventDefault());
  return window;
}

/** As the only window, a hidden one would keep an unseen program running, with the microphone open. Answers how to stop. */
export function whenLeftAlone(alone: () => void): () => void {
  const check = () => setImmediate(() => liveWindows().length === 0 && alone());
  const onCreated = (_: unknown, window: BrowserWindow) => window.on("closed", check);
  for (const window of liveWindows()) window.on("closed", check);
  app.on("browser-window-created", onCreated);
  return () => {
    app.off("browser-window-created", onCreated);
    for (const window of liveWindows()) window.off("closed", check);
  };
}

interface Asking {
  ourWindow: boolean;
  permission: string;
}

export function mayRequestMicrophone(page: string, asking: Asking & { mediaTypes: string[]; url: string }): boolean {
  const { url, mediaTypes } = asking;
  return url === ownPageUrl(page) && mediaTypes.length > 0 && mediaTypes.every((type) => hasMicrophone(asking, type));
}

function hasMicrophone({ ourWindow, permission }: Asking, mediaType?: string): boolean {
  return ourWindow && permission === "media" && mediaType === "audio";
}

function guardPartition({ role, page, partition, socketOrigin }: MicrophonePage): void {
  if (guarded.has(partition)) return;
  const isOurs = (asker: WebContents | null) => asker !== null && roleOf(asker) === role;
  const pages = session.fromPartition(partition);
  pages.setPermissionRequestHandler((asker, permission, decide, details) => {
    const mediaTypes = ("mediaTypes" in details && details.mediaTypes) || [];
    const url = details.requestingUrl || asker.getURL();
    decide(mayRequestMicrophone(page, { ourWindow: isOurs(asker), permission, mediaTypes, url }));
  });
  pages.setPermissionCheckHandler((asker, permission, _origin, { mediaType }) =>
    hasMicrophone({ ourWindow: isOurs(asker), permission }, mediaType),
  );
  pages.setDevicePermissionHandler(() => false);
  serveOwnPages(pages, socketOrigin);
  guarded.add(partition);
}

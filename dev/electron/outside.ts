import { EventEmitter } from "node:events";

/** What the program did outside its own windows, for a test to look at. */
export interface Opened {
  kind: "address" | "path" | "folder" | "notification" | "shortcut";
  what: string;
}

export const opened: Opened[] = [];

type Offered = "beep" | "openExternal" | "openPath" | "showItemInFolder" | "writeShortcutLink";

export const shell: Pick<Electron.Shell, Offered> = {
  async openExternal(address) {
    opened.push({ kind: "address", what: address });
  },
  async openPath(path) {
    opened.push({ kind: "path", what: path });
    return "";
  },
  showItemInFolder(path) {
    opened.push({ kind: "folder", what: path });
  },
  writeShortcutLink(path: string) {
    opened.push({ kind: "shortcut", what: path });
    return true;
  },
  beep() {},
};

/** A note in the corner of the screen. A test reads it among what was opened, and clicks it by its title. */
export class Notification
  extends EventEmitter
  implements Pick<Electron.Notification, "body" | "close" | "show" | "title">
{
  static isSupported(): boolean {
    return true;
  }

  readonly title: string;
  readonly body: string;

  constructor({ title = "", body = "" }: Electron.NotificationConstructorOptions = {}) {
    super();
    this.title = title;
    this.body = body;
  }

  show(): void {
    notes.add(this);
    opened.push({ kind: "notification", what: `${this.title} ${this.body}`.trim() });
    this.emit("show", {});
  }

  close(): void {
    if (notes.delete(this)) this.emit("close", {});
  }
}

export const notes = new Set<Notification>();

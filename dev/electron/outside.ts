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

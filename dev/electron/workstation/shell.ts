import { mkdirSync, writeFileSync } from "node:fs";
import { dirname } from "node:path";

/** The addresses that the program gave to the person's own browser, for a test to look at. */
export const opened: string[] = [];

export const shell: Pick<Electron.Shell, "openExternal" | "writeShortcutLink"> = {
  async openExternal(address) {
    opened.push(address);
  },
  writeShortcutLink(path, ...details: unknown[]) {
    mkdirSync(dirname(path), { recursive: true });
    writeFileSync(path, JSON.stringify(details.at(-1)));
    return true;
  },
};

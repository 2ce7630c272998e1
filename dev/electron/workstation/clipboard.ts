let copied = "";

/** The program's own: what a page or another program copies doesn't get here. */
export const clipboard: Pick<Electron.Clipboard, "readText" | "writeText"> = {
  readText: async () => copied,
  async writeText(text) {
    copied = text;
  },
};

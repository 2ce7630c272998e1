/** The addresses that the program gave to the person's own browser, for a test to look at. */
export const opened: string[] = [];

export const shell: Pick<Electron.Shell, "openExternal"> = {
  async openExternal(address) {
    opened.push(address);
  },
};

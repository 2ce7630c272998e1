const THIS_COMPUTER = new Set(["localhost", "127.0.0.1", "[::1]"]);

/** The main process's way to the network. On the stand-in it ends at this computer, so no test meets a real service. */
export const net: Pick<Electron.Net, "fetch"> = {
  async fetch(input, init) {
    const address = new URL(typeof input === "string" ? input : input.url);
    if (!THIS_COMPUTER.has(address.hostname)) throw new Error("net::ERR_BLOCKED_BY_CLIENT");
    const { body, status, statusText, headers } = await fetch(input, init).catch((error: unknown) => {
      throw init?.signal?.aborted ? error : new Error("net::ERR_CONNECTION_FAILED", { cause: error });
    });
    // Electron's answer doesn't tell where it came from after a redirect.
    return new Response(body, { status, statusText, headers });
  },
};

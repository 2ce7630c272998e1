import { once } from "node:events";
import { type AddressInfo, connect, createServer } from "node:net";
import type { DatabaseLogin } from "./server.ts";

/**
 * The same database at the end of a wire that breaks once: just before a statement with these words would have
 * reached the server.
 */
export async function breakingWire(
  login: DatabaseLogin,
  words: string,
): Promise<{ login: DatabaseLogin; stop(): void }> {
  let whole = true;
  const wire = createServer((program) => {
    const server = connect(login.port, login.host);
    program.on("data", (sent) => {
      if (whole && sent.includes(words)) {
        whole = false;
        program.destroy();
        server.destroy();
      } else server.write(sent);
    });
    server.on("data", (answer) => program.write(answer));
    for (const [end, other] of [
      [program, server],
      [server, program],
    ] as const) {
      end.on("close", () => other.destroy());
      end.on("error", () => other.destroy());
    }
  }).listen(0, "127.0.0.1");
  await once(wire, "listening");
  return { login: { ...login, port: (wire.address() as AddressInfo).port }, stop: () => wire.close() };
}

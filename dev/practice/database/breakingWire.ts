import { once } from "node:events";
import { type AddressInfo, connect, createServer } from "node:net";
import type { DatabaseLogin } from "./server.ts";

/**
 * The same database at the end of a wire that breaks at a statement with these words: just before it reaches the
 * server, once or every time, or once the server has done it and before the program hears of it, for a moment or for
 * good. With `since`, only after a statement with those words has passed.
 */
export async function breakingWire(
  login: DatabaseLogin,
  words: string,
  when: "before" | "always before" | "after" | "for good after" = "before",
  since = "",
): Promise<{ login: DatabaseLogin; stop(): void }> {
  let whole = true;
  let armed = false;
  const wire = createServer((program) => {
    const server = connect(login.port, login.host);
    const cut = () => {
      program.destroy();
      server.destroy();
    };
    let passAnswer = (answer: Buffer): void => {
      program.write(answer);
    };
    program.on("data", (sent) => {
      if (!whole && when === "for good after") return cut();
      armed ||= sent.includes(since);
      const breaks = whole && armed && sent.includes(words);
      if (breaks && when !== "always before") whole = false;
      if (breaks && when.endsWith("after")) passAnswer = cut;
      if (breaks && when.endsWith("before")) cut();
      else server.write(sent);
    });
    server.on("data", (answer) => passAnswer(answer));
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

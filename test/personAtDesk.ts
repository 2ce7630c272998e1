import { execFileSync, spawn } from "node:child_process";
import { once } from "node:events";
import type { Readable } from "node:stream";

/** A display with a real keyboard and mouse, and someone who uses them. */
export interface PersonAtDesk extends AsyncDisposable {
  /** For the program's environment. */
  display: string;
  /** In the words of xdotool. */
  does(...what: string[]): void;
}

export async function sitDown(): Promise<PersonAtDesk> {
  const screen = spawn("Xvfb", ["-displayfd", "3", "-screen", "0", "1920x1080x24"], {
    stdio: ["ignore", "ignore", "ignore", "pipe"],
  });
  // A test that ran out of time never comes to its end.
  process.once("exit", () => screen.kill());
  const failed = once(screen, "error").then(([error]) => {
    throw new Error(`Tests with a real keyboard need Debian's packages xvfb and xdotool: ${error.message}`);
  });
  const [number] = await Promise.race([once(screen.stdio[3] as Readable, "data"), failed]);
  const display = `:${String(number).trim()}`;
  return {
    display,
    does: (...what) => void execFileSync("xdotool", what, { env: { ...process.env, DISPLAY: display } }),
    async [Symbol.asyncDispose]() {
      screen.kill();
      await once(screen, "close");
    },
  };
}

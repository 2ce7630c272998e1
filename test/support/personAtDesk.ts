import { execFileSync, spawn } from "node:child_process";
import { once } from "node:events";
import type { Readable } from "node:stream";

/** A display with a real keyboard and mouse, and someone who uses them. */
interface PersonAtDesk extends AsyncDisposable {
  /** For the program's environment. */
  display: string;
  /** In the words of xdotool. */
  does(...what: string[]): void;
}

/** The display ends with its input, also when the test that holds the other end is cut off. */
const DISPLAY_UNTIL_INPUT_ENDS = "Xvfb -displayfd 3 -screen 0 1920x1080x24 & exec 3>&-; cat; kill $!; wait";

export async function sitDown(): Promise<PersonAtDesk> {
  const screen = spawn("sh", ["-c", DISPLAY_UNTIL_INPUT_ENDS], { stdio: ["pipe", "ignore", "ignore", "pipe"] });
  const told = screen.stdio[3] as Readable;
  const [number] = await Promise.race([once(told, "data"), once(told, "end")]);
  if (!number) throw new Error("Tests with a real keyboard need Debian's packages xvfb and xdotool");
  const display = `:${String(number).trim()}`;
  return {
    display,
    does: (...what) => void execFileSync("xdotool", what, { env: { ...process.env, DISPLAY: display } }),
    async [Symbol.asyncDispose]() {
      screen.stdin?.end();
      await once(screen, "close");
    },
  };
}

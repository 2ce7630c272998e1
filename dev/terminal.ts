import { createWriteStream } from "node:fs";
import { createInterface } from "node:readline";
import type { Readable } from "node:stream";

/** The program repeats every line of the engine under "[cua]" or "[cua-…]". These three tags are its own. */
const ENGINE_LINE = /^\[cua(?!-(?:lane|gate|update)\])[\w-]*\]/;
/** What would read as a fault, and only says that the practice has none of the maker's keys. */
const TRUE_OF_EVERY_PRACTICE = /this build has no key for|^\[cua-update\] DISABLED/;

/** Shows the program's own lines in the terminal, and keeps all of them, the engine's too, in a file. */
export function showOwnLines(output: Readable, file: string): void {
  output.pipe(createWriteStream(file));
  createInterface(output).on("line", (line) => {
    if (!ENGINE_LINE.test(line) && !TRUE_OF_EVERY_PRACTICE.test(line)) console.error(line);
  });
}

// A file that grows by one record a line.
import { fstatSync, readSync } from "node:fs";
import { mkdir, open, readFile } from "node:fs/promises";
import { dirname } from "node:path";
import { setImmediate as nextTurn } from "node:timers/promises";
import { writeWhole } from "./wholeFile.ts";

const LINE_FEED = 0x0a;
const PIECE_BYTES = 64 * 1024;

/** Answers the file's new size. */
export async function appendLine(path: string, line: string): Promise<number> {
  await mkdir(dirname(path), { recursive: true });
  const file = await open(path, "a+");
  try {
    await file.appendFile(`${endOfTornLine(file.fd)}${line}\n`);
    return (await file.stat()).size;
  } finally {
    await file.close();
  }
}

/** What has to stand before a new line: one that a crash or a power cut has torn would swallow it. */
export function endOfTornLine(file: number): "" | "\n" {
  const { size } = fstatSync(file);
  const last = Buffer.of(LINE_FEED);
  if (size > 0) readSync(file, last, 0, 1, size - 1);
  return last[0] === LINE_FEED ? "" : "\n";
}

export async function readLines(path: string): Promise<string[]> {
  return (await readFile(path, "utf8")).split("\n").filter((line) => line.trim());
}

/**
 * The text of large files, one after the other, in pieces of whole lines with other work between them. A file's end also
 * ends its last line, and a file that can't be read is left out.
 */
export async function* readInPieces(...paths: string[]): AsyncGenerator<string> {
  // All at once: meanwhile the newer one may take the older one's place.
  for (const bytes of await Promise.all(paths.map((path) => readFile(path).catch(() => Buffer.alloc(0))))) {
    for (let start = 0; start < bytes.length; await nextTurn()) {
      const end = bytes.indexOf(LINE_FEED, start + PIECE_BYTES) + 1 || bytes.length;
      yield bytes.toString("utf8", start, end);
      start = end;
    }
  }
}

export function writeLines(path: string, lines: string[]): void {
  writeWhole(path, lines.map((line) => `${line}\n`).join(""));
}

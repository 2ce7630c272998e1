// A file that grows by one record a line.
import { mkdir, open, readFile } from "node:fs/promises";
import { dirname } from "node:path";
import { writeWhole } from "./wholeFile.ts";

const LINE_FEED = 0x0a;

/** Answers the file's new size. A line that a crash has torn is ended first, or it would swallow this one. */
export async function appendLine(path: string, line: string): Promise<number> {
  await mkdir(dirname(path), { recursive: true });
  const file = await open(path, "a+");
  try {
    const { size } = await file.stat();
    const torn = size > 0 && (await file.read(Buffer.alloc(1), 0, 1, size - 1)).buffer[0] !== LINE_FEED;
    const text = `${torn ? "\n" : ""}${line}\n`;
    await file.appendFile(text);
    return size + Buffer.byteLength(text);
  } finally {
    await file.close();
  }
}

export async function readLines(path: string): Promise<string[]> {
  return (await readFile(path, "utf8")).split("\n").filter((line) => line.trim());
}

export function writeLines(path: string, lines: string[]): void {
  writeWhole(path, lines.map((line) => `${line}\n`).join(""));
}

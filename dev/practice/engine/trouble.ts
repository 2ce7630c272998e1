import { spawn } from "node:child_process";
import { closeSync, writeSync } from "node:fs";
import { setTimeout as sleep } from "node:timers/promises";
import type { EngineWishes } from "./wishes.ts";

const FOREVER_MS = 2 ** 31 - 1;

/** What goes wrong before the command begins its work. */
export async function troubleAtStart({ trouble, lines = 100_000 }: EngineWishes): Promise<void> {
  switch (trouble) {
    case "hangs":
      await sleep(FOREVER_MS);
      break;
    case "ignores its end":
      for (const signal of ["SIGTERM", "SIGINT", "SIGHUP"] as const) process.on(signal, () => {});
      await sleep(FOREVER_MS);
      break;
    case "crashes at once":
      throw new Error("the practice's engine crashed, as asked");
    case "floods its errors":
      flood(2, lines);
      break;
    case "floods its output":
      flood(1, lines);
      break;
    case "floods its thoughts":
      flood(2, lines, "[thought] I'm considering cell");
      break;
    case "closes its pipes":
      for (const pipe of [0, 1, 2]) closeSync(pipe);
      await sleep(500);
      process.exit(0);
      break;
    case "leaves a child behind":
      spawn(process.execPath, ["-e", "setTimeout(() => {}, 5000)"], { stdio: "inherit" }).unref();
      break;
    case "splits its output at odd bytes":
      for (const stream of [process.stdout, process.stderr]) {
        const fd = stream.fd;
        stream.write = (text: string | Uint8Array) => dribble(fd, Buffer.from(text as string));
      }
      break;
    case "writes broken lines":
      writeBrokenLines();
      break;
  }
}

export function flood(fd: number, lines: number, words = "[agentic] considering cell"): void {
  const block = 1000;
  for (let n = 0; n < lines; n += block) {
    const text = Array.from({ length: Math.min(block, lines - n) }, (_, at) => `${words} ${n + at}\n`);
    writeAll(fd, Buffer.from(text.join("")));
  }
}

/** Three bytes at a time cut every letter that isn't plain in two. */
function dribble(fd: number, bytes: Buffer): boolean {
  for (let at = 0; at < bytes.length; at += 3) {
    writeAll(fd, bytes.subarray(at, at + 3));
    Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0, 1);
  }
  return true;
}

function writeBrokenLines(): void {
  const lines = [
    Buffer.from('[step-event] {"n": 1, "phase": "sta\n'),
    Buffer.from([0x5b, 0xff, 0xfe, 0x00, 0xc3, 0x0a]),
    Buffer.from("[thought-delta] null\n[lane] []\n[backdrop] {}\n\r\n"),
    Buffer.from(`[thought] ${"endless ".repeat(400_000)}`),
    Buffer.from("\n[thought] Still here\n"),
  ];
  for (const line of lines) writeAll(2, line);
}

/** A full pipe answers "try again" until the program has read some of it. */
function writeAll(fd: number, bytes: Uint8Array): void {
  let written = 0;
  while (written < bytes.length) {
    try {
      written += writeSync(fd, bytes, written);
    } catch (error) {
      if ((error as NodeJS.ErrnoException).code !== "EAGAIN") throw error;
    }
  }
}

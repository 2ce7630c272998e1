import { closeSync, fstatSync, mkdirSync, openSync, renameSync, truncateSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { userDataPath } from "../base/files/folders.ts";
import { endOfTornLine, readInPieces } from "../base/files/lineFile.ts";
import { redactQuoted } from "./redactQuoted.ts";

/** The tags whose lines the main log keeps. What the engine says is not among them. */
export const MAIN_LOG_TAGS: ReadonlySet<string> = new Set([
  "main-log",
  "settings",
  "session",
  "main-window",
  "windows",
  "platform",
  "input",
  "files",
  "watchtower",
  "validation",
  "runtime-locks",
  "runtime-check",
  "runtime-repair",
  "popular",
  "settle",
  "engine",
  "hud",
  "wintrace",
  "refocus",
  "record",
  "empty-day",
  "overlay",
  "cursor-ring",
  "UserActivityMonitor",
  "monitor",
  "CUABackedAdapter",
  "shadowSuspend",
  "app-update",
  "cua-update",
  "web-refresh",
  "eula",
  "adjustments",
  "login-launch",
  "shortcut-heal",
  "micGuard",
  "room-listener",
  "skillsPuller",
  "prefsPuller",
  "demoManager",
]);

const MAIN_LOG_FILE = "main.log";
const MAIN_LOG_MAX_BYTES = 2 * 1024 * 1024;
const MAIN_LOG_LINE_MAX = 2000;
const PARTIAL_MAX = 16 * 1024;
const ROTATE_FAILURES_BEFORE_TRUNCATE = 3;

interface MainLogWriter {
  /** Takes what was written to standard error or output, whole lines or not. */
  write(stream: "err" | "out", chunk: unknown): void;
  /** Closes the file. Nothing is kept from then on. */
  close(): void;
}

let installed: MainLogWriter | undefined;

/**
 * Keeps a masked copy of what the program says on its standard streams, on disk before each write returns: the lines
 * just before a crash survive it.
 */
export function installMainLog(folder: string): MainLogWriter {
  installed ??= tap(createMainLogWriter(folder));
  return installed;
}

/** Both generations, the older one first. */
export function readMainLogText(): AsyncIterable<string> {
  const file = userDataPath("logs", MAIN_LOG_FILE);
  return readInPieces(`${file}.1`, file);
}

function tap(mainLog: MainLogWriter): MainLogWriter {
  for (const [name, stream] of [["err", process.stderr] as const, ["out", process.stdout] as const]) {
    const { write } = stream;
    stream.write = (...args: unknown[]): boolean => {
      try {
        mainLog.write(name, args[0]);
      } catch {
        // The streams work with or without the log.
      }
      return Reflect.apply(write, stream, args);
    };
  }
  return mainLog;
}

export function createMainLogWriter(folder: string, maxBytes = MAIN_LOG_MAX_BYTES): MainLogWriter {
  const file = join(folder, MAIN_LOG_FILE);
  const unfinished = { err: "", out: "" };
  let descriptor: number | null = null;
  let size = 0;
  let rotateFailures = 0;
  let closed = false;

  return {
    write(stream, chunk) {
      if (closed) return;
      const text = textOf(chunk);
      if (text === null) return;
      const lines = (unfinished[stream] + text).split("\n");
      const rest = lines.pop() ?? "";
      unfinished[stream] = rest.length > PARTIAL_MAX ? "" : rest;
      for (const line of lines) if (mainLogKeeps(line)) append(redactQuoted(line.replace(/\r$/, "")));
    },
    close,
  };

  function append(line: string): void {
    if (closed) return;
    const kept = line.length > MAIN_LOG_LINE_MAX ? `${line.slice(0, MAIN_LOG_LINE_MAX)} …[cut]` : line;
    const bytes = Buffer.from(`${new Date().toISOString()} ${kept}\n`, "utf8");
    try {
      descriptor ??= open();
      if (size > 0 && size + bytes.length > maxBytes) descriptor = rotate(descriptor);
      writeFileSync(descriptor, bytes);
      size += bytes.length;
    } catch {
      close();
    }
  }

  function open(): number {
    mkdirSync(folder, { recursive: true });
    const opened = openSync(file, "a+");
    writeFileSync(opened, endOfTornLine(opened));
    size = fstatSync(opened).size;
    return opened;
  }

  function rotate(full: number): number {
    closeSync(full);
    descriptor = null;
    try {
      renameSync(file, `${file}.1`);
      rotateFailures = 0;
    } catch {
      // Another program holds the older log open. It may keep it, but this one must not grow for ever.
      rotateFailures += 1;
      if (rotateFailures >= ROTATE_FAILURES_BEFORE_TRUNCATE) empty();
    }
    const fresh = open();
    if (rotateFailures > 0) size = 0;
    return fresh;
  }

  function empty(): void {
    try {
      truncateSync(file);
      rotateFailures = 0;
    } catch {
      // Tried again when as many lines have come again.
    }
  }

  function close(): void {
    closed = true;
    if (descriptor === null) return;
    const last = descriptor;
    descriptor = null;
    try {
      closeSync(last);
    } catch {
      // The lines written so far are on disk.
    }
  }
}

/** Whether the line begins, in its first column, with a tag that the log keeps. */
export function mainLogKeeps(line: string): boolean {
  const tag = /^\[([A-Za-z0-9_.:-]{1,40})\]/.exec(line)?.[1];
  return tag !== undefined && MAIN_LOG_TAGS.has(tag);
}

function textOf(chunk: unknown): string | null {
  if (typeof chunk === "string") return chunk;
  return chunk instanceof Uint8Array ? Buffer.from(chunk).toString("utf8") : null;
}

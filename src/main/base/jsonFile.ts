import { copyFileSync, readFileSync } from "node:fs";
import { basename } from "node:path";
import type { z } from "zod";
import { log, messageOf } from "./log.ts";
import { writeWhole } from "./wholeFile.ts";

export interface JsonFile<T> {
  /** The stored value; the default when there is none, or none that can be read. */
  read(): T;
  /** False when `read` gives the default in place of a file that is there. */
  isReadable(): boolean;
  /** Changes the stored value. Throws while the file is there but cannot be read, so that nothing unseen is lost. */
  update(change: (stored: T) => T): T;
}

interface Rules<T> {
  schema: z.ZodType<T>;
  fallback: () => T;
  /** Markers and counters are written on one line; everything a person may open is spread out. */
  compact?: boolean;
}

/** A small state file. A damaged one is copied aside before the default takes its place. */
export function jsonFile<T>(path: () => string, { schema, fallback, compact }: Rules<T>): JsonFile<T> {
  return {
    read() {
      const text = readText(path());
      return typeof text === "string" ? (parse(text, schema) ?? fallback()) : fallback();
    },
    isReadable() {
      const text = readText(path());
      return text === null || (typeof text === "string" && parse(text, schema) !== null);
    },
    update(change) {
      const target = path();
      const text = readText(target);
      if (text instanceof Error) throw text;
      const stored = text === null ? null : parse(text, schema);
      if (text !== null && stored === null) keepAside(target);
      const value = change(stored ?? fallback());
      writeWhole(target, `${JSON.stringify(value, null, compact ? undefined : 2)}\n`);
      return value;
    },
  };
}

/** The file's text, null when there is no file, the error when it is there and cannot be read now. */
function readText(path: string): string | null | Error {
  try {
    return readFileSync(path, "utf8");
  } catch (error) {
    return (error as NodeJS.ErrnoException).code === "ENOENT" ? null : (error as Error);
  }
}

function parse<T>(text: string, schema: z.ZodType<T>): T | null {
  try {
    return schema.parse(JSON.parse(text));
  } catch {
    return null;
  }
}

function keepAside(path: string): void {
  try {
    copyFileSync(path, `${path}.damaged`);
    log("files", `${basename(path)} was damaged; a copy is kept beside it`);
  } catch (error) {
    log("files", `${basename(path)} was damaged and could not be kept: ${messageOf(error)}`);
  }
}

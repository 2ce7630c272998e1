import { copyFileSync, readFileSync } from "node:fs";
import { basename } from "node:path";
import { jsonIn } from "../../../shared/json.ts";
import { log, messageOf } from "../log.ts";
import { writeWhole } from "./wholeFile.ts";

interface JsonFile<T> {
  /** The stored value; the default when there is none, or none that can be read. */
  read(): T;
  /** Changes the stored value. Throws while the file is there but cannot be read, so that nothing unseen is lost. */
  update(change: (stored: T) => T): T;
  /** The two halves of `update`, for a caller who may decide to write nothing. Throws as that does. */
  edit(): Edit<T>;
}

interface Edit<T> {
  stored: T;
  save(value: T, write?: (path: string, text: string) => void): void;
}

interface Rules<T> {
  /** Throws for a value that makes the file a damaged one. */
  schema: { parse(value: unknown): T };
  /** What stands in for a file that isn't there, or one that is and gave no value: then it hears why. */
  fallback: (unusable?: unknown) => T;
  /** Markers and counters are written on one line; everything a person may open is spread out. */
  compact?: boolean;
  /** False for a file whose format ends with its last bracket. */
  lastLineFeed?: boolean;
}

type Found<T> = { is: "sound" | "missing" | "damaged"; value: T } | { is: "unreadable"; value: T; error: unknown };

/** A small state file. A damaged one is copied aside before the default takes its place. */
export function jsonFile<T>(path: () => string, rules: Rules<T>): JsonFile<T> {
  const { compact, lastLineFeed = true } = rules;

  function edit(): Edit<T> {
    const target = path();
    const found = load(target, rules);
    if (found.is === "unreadable") throw found.error;
    let damaged = found.is === "damaged";
    return {
      stored: found.value,
      save(value, write = writeWhole) {
        if (damaged) keepAside(target);
        damaged = false;
        write(target, JSON.stringify(value, null, compact ? undefined : 2) + (lastLineFeed ? "\n" : ""));
      },
    };
  }

  return {
    read: () => load(path(), rules).value,
    update(change) {
      const { stored, save } = edit();
      const value = change(stored);
      save(value);
      return value;
    },
    edit,
  };
}

function load<T>(path: string, { schema, fallback }: Rules<T>): Found<T> {
  let text: string | undefined;
  try {
    text = readFileSync(path, "utf8");
    return { is: "sound", value: schema.parse(jsonIn(text)) };
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code === "ENOENT") return { is: "missing", value: fallback() };
    const value = fallback(error);
    return text === undefined ? { is: "unreadable", value, error } : { is: "damaged", value };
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

/** What both ledgers are: a file of entries by key, whose troubles are logged and never stop a run. */

import { isJsonObject } from "../../../shared/json.ts";
import { jsonFile } from "../../base/files/jsonFile.ts";

/** A map while it is worked on, so that "__proto__" is a key like any other. */
type Ledger<E> = Map<string, E>;

interface Rules<E> {
  /** Null drops the entry. */
  parseEntry(stored: Record<string, unknown>): E | null;
  onUnusable(error: unknown): void;
  onUnwritten(error: unknown): void;
}

export function ledgerFile<E>(path: () => string, { parseEntry, onUnusable, onUnwritten }: Rules<E>) {
  const file = jsonFile<Record<string, E>>(path, {
    schema: {
      parse(value) {
        if (!isJsonObject(value)) throw new Error("not an object");
        const entries = Object.entries(value).flatMap(([key, stored]) => {
          const entry = isJsonObject(stored) && parseEntry(stored);
          return entry ? [[key, entry] as const] : [];
        });
        return Object.fromEntries(entries);
      },
    },
    fallback(unusable) {
      if (unusable) onUnusable(unusable);
      return {};
    },
    lastLineFeed: false,
  });

  return {
    read: file.read,
    /** Answers what the change answers, also when it could not be stored. */
    change<R>(change: (ledger: Ledger<E>) => R): R {
      let made: { answer: R } | undefined;
      try {
        file.update((stored) => {
          const ledger = new Map(Object.entries(stored));
          made = { answer: change(ledger) };
          return Object.fromEntries(ledger);
        });
      } catch (error) {
        onUnwritten(error);
      }
      return made ? made.answer : change(new Map());
    },
  };
}

/** A stored count; null when the value is none. */
export function countIn(value: unknown): number | null {
  return typeof value === "number" && Number.isFinite(value) && value >= 0 ? Math.trunc(value) : null;
}

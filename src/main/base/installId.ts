import { randomUUID } from "node:crypto";
import { z } from "zod";
import { userDataPath } from "./files/folders.ts";
import { jsonFile } from "./files/jsonFile.ts";
import { log, messageOf } from "./log.ts";

const file = jsonFile(() => userDataPath("install-id.json"), {
  schema: z.object({ installId: z.uuid() }).nullable(),
  fallback: () => null,
});

let known: string | null = null;

/** Tells this installation apart from all others. Made at the first question, and the same ever after. */
export function installId(): string {
  known ??= file.read()?.installId ?? newId();
  return known;
}

function newId(): string {
  const fresh = { installId: randomUUID() };
  try {
    return (file.update((stored) => stored ?? fresh) ?? fresh).installId;
  } catch (error) {
    log("install-id", `not stored, so it lasts until the program ends: ${messageOf(error)}`);
    return fresh.installId;
  }
}

// The workstation's own key to the model service. The engine and the assistants use the same one.
import { readFileSync } from "node:fs";
import { join } from "node:path";
import { app } from "electron";

let known: string | null | undefined;

/** Looked up once; that there is none is remembered too. */
export function loadAnthropicApiKey(): string | null {
  if (known === undefined) {
    const { ANTHROPIC_API_KEY: given, CORVANE_CUA_HOME: home } = process.env;
    known = given || keyIn(() => join(app.getAppPath(), "../../corvane-cua")) || (home && keyIn(() => home)) || null;
  }
  return known;
}

function keyIn(folder: () => string): string | undefined {
  try {
    return /^ANTHROPIC_API_KEY[ \t]*=[ \t]*(\S.*)$/m.exec(readFileSync(join(folder(), ".env"), "utf8"))?.[1]?.trimEnd();
  } catch {
    return undefined;
  }
}

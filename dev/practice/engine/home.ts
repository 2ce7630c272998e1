import { chmodSync, mkdirSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { fileURLToPath } from "node:url";

/** The engine home that the practice's engine reads its wishes from, and where it is found in place of the real one. */
export function makeEngineHome(home: string): string {
  const folder = join(home, ".venv", "Scripts");
  const python = join(folder, "python.exe");
  const main = fileURLToPath(new URL("./main.ts", import.meta.url));
  mkdirSync(folder, { recursive: true });
  writeFileSync(python, `#!/bin/sh\nexec '${process.execPath}' '${main}' "$@"\n`);
  chmodSync(python, 0o755);
  return home;
}

import { mkdirSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { fileURLToPath } from "node:url";
import { makeWindowsExecutable } from "./windowsExecutable.ts";

/** The engine home that the practice's engine reads its wishes from, and where it is found in place of the real one. */
export function makeEngineHome(home: string): string {
  const folder = join(home, ".venv", "Scripts");
  const python = join(folder, "python.exe");
  const main = fileURLToPath(new URL("./main.ts", import.meta.url));
  mkdirSync(folder, { recursive: true });
  if (process.platform === "win32") makeWindowsExecutable(python, main);
  else writeFileSync(python, `#!/bin/sh\nexec '${process.execPath}' '${main}' "$@"\n`, { mode: 0o755 });
  return home;
}

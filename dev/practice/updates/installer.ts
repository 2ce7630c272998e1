/**
 * The practice's installer is a script. It waits for the program's end, swaps the build and starts it. The start goes
 * through whoever runs the practice, so that terminal and tests follow the new process as they did the old.
 */
import { existsSync, readFileSync, rmSync } from "node:fs";
import { join } from "node:path";
import { setTimeout as pause } from "node:timers/promises";
import type { SignatureReport } from "../../../src/main/platform/contract.ts";
import { signatureLine } from "../desktop/signatures.ts";

const LONGEST_INSTALL_MS = 120_000;

/** Without a build to install, it starts the old one again, as an installer does that has failed. */
export function installerScript(folder: string, build: string | null, signature: SignatureReport): string {
  const swap = `cp -R "${build}" new && mv resources old && mv new resources`;
  return `#!/bin/sh
${signatureLine(signature)}
cd "${folder}" || exit 1
echo "${signature.productVersion} $*" >> installer.log
for _ in $(seq 600); do kill -0 "$PPID" || break; sleep 0.1; done
${build ? swap : ""}
rm -rf new old
env -0 > start.part && mv start.part start
`;
}

/** The environment in which the installer wants the program started; nothing when the program quit for none. */
export async function startedByInstaller(folder: string, userData: string): Promise<NodeJS.ProcessEnv | undefined> {
  if (!existsSync(join(userData, "app-update", "relaunch.json"))) return undefined;
  const start = join(folder, "start");
  for (const began = performance.now(); !existsSync(start); await pause(50)) {
    if (performance.now() - began > LONGEST_INSTALL_MS) return undefined;
  }
  const variables = readFileSync(start, "utf8").split("\0").filter(Boolean);
  rmSync(start);
  return Object.fromEntries(variables.map((variable) => variable.split(/=(.*)/s)));
}

/*
 * Plays a self-test whose ending is chosen by the installed package, passing if the package names
 * none. The environment is checked first, so no wished ending is played outside a dry run.
 */
import type { Call } from "../../call.ts";
import type { CommandResult } from "../../Engine.ts";
import { ownPackage, SELF_TEST_TOKEN } from "../../package.ts";
import { flood, troubleAtStart } from "../../trouble.ts";

export const call: Call = {};

/** Ends as the package on its module path says it will. */
export default async function selftest(): Promise<CommandResult> {
  const { version, selfTest = "passes" } = ownPackage() ?? {};
  // Both variables must be set to exactly these values; leaving either unset fails the test.
  if (process.env.CORVANE_DRY_RUN !== "true" || process.env.CORVANE_TELEMETRY_ENABLED !== "false") {
    return { success: false, version, detail: "a self-test must be a dry run without telemetry" };
  }
  if (selfTest === "hangs") await troubleAtStart({ trouble: "ignores its end" });
  if (selfTest === "fails") return { success: false, version, detail: "a module could not be imported" };
  // Written before the flood and the result, so a run can show the token and still fail.
  if (selfTest !== "exits 0 without the token") process.stderr.write(`${SELF_TEST_TOKEN}\n`);
  if (selfTest === "floods") flood(2, 1_000_000);
  return { success: selfTest !== "exits 1 with the token", version };
}

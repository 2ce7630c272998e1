import { mkdtempSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { beforeEach, vi } from "vitest";
import { makeEngineHome } from "./home.ts";

/** Lets the tests of one file run the practice's engine. Answers its home, where all that the program writes lands too. */
export function testEngine(): string {
  const home = makeEngineHome(mkdtempSync(join(tmpdir(), "engine-")));
  beforeEach(() => {
    for (const name of ["CORVANE_CUA_HOME", "LOCALAPPDATA", "TMPDIR"]) vi.stubEnv(name, home);
    return () => vi.unstubAllEnvs();
  });
  return home;
}

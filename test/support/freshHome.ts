import { mkdtempSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { beforeEach, vi } from "vitest";

/** Gives each test of a file an empty folder as engine home and for the user's data. Answers paths in it. */
export function freshHome(): (...names: string[]) => string {
  let home = "";
  beforeEach(() => {
    home = mkdtempSync(join(tmpdir(), "home-"));
    for (const name of ["CORVANE_CUA_HOME", "LOCALAPPDATA"]) vi.stubEnv(name, home);
    return () => vi.unstubAllEnvs();
  });
  return (...names) => join(home, ...names);
}

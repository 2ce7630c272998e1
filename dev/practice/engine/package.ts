// The engine's package as the practice has it. Its two files hold no code: they say which engine this is.
import { existsSync, readFileSync } from "node:fs";
import { delimiter, join } from "node:path";

export const SELF_TEST_TOKEN = "PRACTICE_SELFTEST_PASSED";

export type SelfTest = "passes" | "fails" | "hangs" | "floods" | "exits 0 without the token" | "exits 1 with the token";

/** By their paths below a folder of the module path. */
export function packageFiles(version: string, selfTest: SelfTest = "passes"): Record<string, string> {
  return {
    "corvane_cua/__init__.py": `__version__ = "${version}"\n`,
    "corvane_cua/cli.py": `SELF_TEST = "${selfTest}"\n`,
  };
}

/** The first on the module path, read anew each time. An engine in a home of its own has none. */
export function ownPackage(): { version: string; selfTest: SelfTest } | null {
  const folders = process.env.PYTHONPATH?.split(delimiter) ?? [];
  const folder = folders.find((path) => existsSync(join(path, "corvane_cua/cli.py")));
  if (!folder) return null;
  const valueIn = (file: string) => readFileSync(join(folder, "corvane_cua", file), "utf8").split('"')[1] ?? "";
  return { version: valueIn("__init__.py"), selfTest: valueIn("cli.py") as SelfTest };
}

/** Ends as the interpreter does when it runs from a shipped runtime, and finds the package nowhere. */
export function importPackage(): void {
  if (!process.env.PYTHONPATH?.includes("cua-runtime") || ownPackage()) return;
  process.stderr.write("Traceback (most recent call last):\nModuleNotFoundError: No module named 'corvane_cua'\n");
  process.exit(1);
}

export function sayVersion(doing: string): void {
  const version = ownPackage()?.version;
  if (version) process.stderr.write(`[practice] engine ${version} ${doing}\n`);
}

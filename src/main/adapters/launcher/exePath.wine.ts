import assert from "node:assert/strict";
import { spawnSync } from "node:child_process";
import { copyFileSync, mkdirSync, rmSync } from "node:fs";
import { dirname, join } from "node:path";
import { test } from "node:test";
import { until } from "../../../../test/patience.ts";
import { desktop } from "../../platform/desktop.ts";
import { resolveExePath } from "./exePath.ts";
import { resolveSpec } from "./launchSpecs.ts";

test("a program is found by App Paths, is started, and outlives whoever started it", async () => {
  const exe = "C:\\Clinique Lévesque\\Dentrix G7\\Dentrix.exe";
  const key = "HKLM\\SOFTWARE\\WOW6432Node\\Microsoft\\Windows\\CurrentVersion\\App Paths\\Dentrix.exe";
  const dentrix = resolveSpec("dentrix-cua");
  assert.ok(dentrix);
  mkdirSync(dirname(exe), { recursive: true });
  copyFileSync(join(process.env.SystemRoot ?? "", "notepad.exe"), exe);
  spawnSync("reg.exe", ["add", key, "/ve", "/d", `"${exe}" /office`, "/f"], { stdio: "ignore" });
  assert.equal(resolveExePath(dentrix), exe);

  const platform = JSON.stringify(import.meta.resolve("../../platform/desktop.ts"));
  const script = `import(${platform}).then(({ desktop }) => desktop().startProgram(process.argv[1]))`;
  const starter = spawnSync(process.execPath, ["-e", script, exe], { stdio: "ignore", timeout: 60_000 });
  assert.equal(starter.status, 0);
  const { pid } = await until(() =>
    desktop()
      .enumVisibleTitledWindows()
      .find((window) => window.exe === "dentrix.exe"),
  );

  desktop().killTree(pid);
  await until(() => !desktop().processExeName(pid));
  rmSync(exe, { maxRetries: 10 });
  assert.equal(resolveExePath(dentrix), undefined);
  await assert.rejects(desktop().startProgram(exe), /ENOENT/);
});

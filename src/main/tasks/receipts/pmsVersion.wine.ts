import assert from "node:assert/strict";
import { spawn } from "node:child_process";
import { copyFileSync, mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { test } from "node:test";
import { until } from "../../../../test/patience.ts";
import { isProcessRunning } from "../../platform/processes.ts";
import { probePmsVersion } from "./pmsVersion.ts";

test("a running practice software tells its version, and one that doesn't run tells none", async (t) => {
  const folder = mkdtempSync(join(tmpdir(), "pms-"));
  const exe = join(folder, "OpenDental.exe");
  copyFileSync(process.execPath, exe);
  const pms = spawn(exe, ["-e", "setInterval(() => {}, 1000)"], { stdio: "ignore" });
  t.after(async () => {
    pms.kill();
    await until(() => !isProcessRunning("OpenDental"));
    rmSync(folder, { recursive: true, force: true, maxRetries: 5 });
  });
  await until(() => isProcessRunning("OpenDental"));

  // On a busy computer the answer comes too late for the first to ask.
  let version: string | null = null;
  for (let asked = 0; asked < 15; asked += 1) version ??= await probePmsVersion("opendental");
  assert.equal(version, process.versions.node);
  assert.equal(await probePmsVersion("eaglesoft"), null);
  assert.equal(await probePmsVersion("constructor"), null);
});

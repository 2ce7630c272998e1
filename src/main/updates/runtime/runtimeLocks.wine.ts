import assert from "node:assert/strict";
import { spawn } from "node:child_process";
import { once } from "node:events";
import { copyFileSync, mkdirSync, mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { dirname, join } from "node:path";
import { test } from "node:test";
import { until } from "../../../../test/patience.ts";
import { desktop } from "../../platform/desktop.ts";
import { isProcessRunning } from "../../platform/processes.ts";
import {
  countRuntimeInterpreters,
  releaseCuaRuntimeLocks,
  releaseCuaRuntimeLocksSync,
  runtimeDirPrefix,
  runtimePids,
} from "./runtimeLocks.ts";

const releases = {
  "for a repair": releaseCuaRuntimeLocks,
  "at the quit": (resources: string) => releaseCuaRuntimeLocksSync(resources, true),
};

for (const [when, release] of Object.entries(releases)) {
  test(`${when}, what runs from the runtime is found and ended with its children, and nothing beside it`, async () => {
    const resources = mkdtempSync(join(tmpdir(), "Réception "));
    const engine = start(join(resources, "cua-runtime/python/python.exe"), 'child_process.spawn("notepad.exe")');
    const recorder = start(join(resources, "cua-runtime/site-packages/recorder.exe"));
    const neighbour = start(join(resources, "cua-runtime-old/python/python.exe"));
    await until(() => isProcessRunning("notepad"));

    assert.deepEqual(
      new Set(runtimePids(runtimeDirPrefix(resources.toUpperCase()))),
      new Set([engine.pid, recorder.pid]),
    );
    assert.equal(countRuntimeInterpreters(resources), 1);

    assert.equal(await release(resources), true);
    await Promise.all([engine.ended, recorder.ended, until(() => !isProcessRunning("notepad"))]);
    // As the installer will.
    rmSync(join(resources, "cua-runtime"), { recursive: true, maxRetries: 5 });

    assert.ok(desktop().killTree(neighbour.pid), "the neighbour still ran");
    await neighbour.ended;
    rmSync(resources, { recursive: true, maxRetries: 5 });
  });
}

/** Node under that name. */
function start(exe: string, script = "") {
  mkdirSync(dirname(exe), { recursive: true });
  copyFileSync(process.execPath, exe);
  const child = spawn(exe, ["-e", `${script}; setInterval(() => {}, 1000)`], { stdio: "ignore" });
  return { pid: child.pid ?? 0, ended: once(child, "exit") };
}

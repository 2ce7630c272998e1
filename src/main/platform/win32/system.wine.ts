import assert from "node:assert/strict";
import { type ChildProcess, spawn, spawnSync } from "node:child_process";
import { once } from "node:events";
import { dirname } from "node:path";
import { test } from "node:test";
import { until } from "../../../../dev/wine/workstation.ts";
import { desktop } from "../desktop.ts";
import { isProcessRunning, killProcessTree, processesUnder } from "../processes.ts";
import { readRegistryValue } from "../registry.ts";

test("a process ends with all it started, and nobody else does", async () => {
  const bystander = startNode("setInterval(() => {}, 1000)");
  const parent = startNode(`
    const { spawn } = require("node:child_process");
    const child = 'require("node:child_process").spawn("notepad.exe"); setInterval(() => {}, 1000)';
    spawn(process.execPath, ["-e", child], { stdio: "ignore" });
    setInterval(() => {}, 1000)`);
  await until(() => isProcessRunning("Notepad"));
  assert.equal(desktop().processExeName(parent.pid ?? 0), "node.exe");
  assert.equal(processesUnder(dirname(process.execPath))?.length, 3);

  const ended = once(parent, "exit");
  killProcessTree(parent);
  await ended;
  await until(() => !isProcessRunning("notepad"));
  assert.deepEqual(processesUnder(dirname(process.execPath)), [bystander.pid]);
  assert.ok(desktop().killTree(bystander.pid ?? 0));
  assert.equal(desktop().killTree(999_999), false);
});

test("a secret is kept, read, replaced and deleted", () => {
  const { credentials } = desktop();
  const secret = JSON.stringify({ user: "réception", password: "a".repeat(1200) });
  credentials.delete("open-dental:test");
  assert.equal(credentials.read("open-dental:test"), null);
  credentials.write("open-dental:test", "first");
  credentials.write("open-dental:test", secret);
  assert.equal(credentials.read("open-dental:test"), secret);
  assert.equal(credentials.delete("open-dental:test"), true);
  assert.equal(credentials.read("open-dental:test"), null);
  assert.equal(credentials.delete("open-dental:test"), false);
});

test("the registry is read by key, by value and by default value", async () => {
  const key = "HKCU\\Software\\Tarnel Test\\App Paths\\OpenDental.exe";
  const add = (...value: string[]) => spawnSync("reg.exe", ["add", key, ...value, "/f"], { stdio: "ignore" });
  add("/ve", "/d", '"C:\\Open Dental\\OpenDental.exe" /x');
  add("/v", "Size", "/t", "REG_DWORD", "/d", "48");
  assert.equal(await readRegistryValue(key, ""), '"C:\\Open Dental\\OpenDental.exe" /x');
  assert.equal(await readRegistryValue(key, "Size"), "0x30");
  assert.equal(await readRegistryValue(key, "Nothing"), null);
  const whole = await desktop().queryRegistry("HKCU\\Software\\Tarnel Test", { timeoutMs: 4000 });
  assert.match(whole ?? "", /OpenDental\.exe\r?\n.*Size\s+REG_DWORD\s+0x30/s);
});

function startNode(script: string): ChildProcess {
  return spawn(process.execPath, ["-e", script], { stdio: "ignore" });
}

import assert from "node:assert/strict";
import { type ChildProcess, spawn, spawnSync } from "node:child_process";
import { once } from "node:events";
import { test } from "node:test";
import { until } from "../../../../../test/patience.ts";
import { desktop } from "../../desktop.ts";
import { isProcessRunning, killProcessTree } from "../../processes.ts";

test("a process ends with all it started, and nobody else does", async () => {
  const bystander = startNode("setInterval(() => {}, 1000)");
  const parent = startNode(`
    const { spawn } = require("node:child_process");
    const child = 'require("node:child_process").spawn("notepad.exe"); setInterval(() => {}, 1000)';
    spawn(process.execPath, ["-e", child], { stdio: "ignore" });
    setInterval(() => {}, 1000)`);
  await until(() => isProcessRunning("Notepad"));
  assert.equal(desktop().processExeName(parent.pid ?? 0), "node.exe");

  const ended = once(parent, "exit");
  killProcessTree(parent);
  await ended;
  await until(() => !isProcessRunning("notepad"));
  const nodes = desktop()
    .processes()
    ?.filter(({ exe }) => exe === "node.exe")
    .map(({ pid }) => pid);
  assert.deepEqual(nodes, [process.pid, bystander.pid]);
  assert.ok(desktop().killTree(bystander.pid ?? 0));
  assert.equal(desktop().killTree(999_999), false);
});

// Node itself ties only the children that aren't detached, and none of theirs.
test("what is tied to a program ends with it", async () => {
  const program =
    startNode(`import(${JSON.stringify(new URL("../../desktop.ts", import.meta.url))}).then(({ desktop }) => {
    const { pid } = require("node:child_process").spawn("notepad.exe", { detached: true });
    process.exit(desktop().endWithProgram(pid) && desktop().processExeName(pid) === "notepad.exe" ? 0 : 1);
  })`);
  assert.deepEqual(await once(program, "exit"), [0, null]);
  await until(() => !isProcessRunning("notepad"));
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

test("the registry is read: texts, whole numbers and the keys under a key", async () => {
  const apps = "HKCU\\Software\\Tarnel Test";
  spawnSync("reg.exe", ["delete", apps, "/f"], { stdio: "ignore" });
  // A value was missing once: it seems that Wine's own program can fail.
  const add = (key: string, ...value: string[]) =>
    until(() => spawnSync("reg.exe", ["add", `${apps}\\${key}`, ...value, "/f"], { stdio: "ignore" }).status === 0);
  await add("Réception.exe", "/ve", "/d", '"C:\\Clinique Lévesque\\OpenDental.exe" /x');
  await add("Réception.exe", "/v", "Size", "/t", "REG_DWORD", "/d", "48");
  await add("Réception.exe", "/v", "Used", "/t", "REG_QWORD", "/d", "133800000000000001");
  await add("Réception.exe", "/v", "Folder", "/t", "REG_EXPAND_SZ", "/d", "%SystemRoot%\\Dental");
  await add("Another");
  const value = (name: string) => desktop().registryValue(`${apps}\\Réception.exe`, name);
  assert.equal(value(""), '"C:\\Clinique Lévesque\\OpenDental.exe" /x');
  assert.equal(value("size"), 48);
  assert.equal(value("Used"), 133800000000000001n);
  assert.equal(value("Folder"), "C:\\windows\\Dental");
  assert.equal(value("Nothing"), null);
  assert.deepEqual(desktop().registryKeys(apps), ["Another", "Réception.exe"]);
  assert.deepEqual(desktop().registryKeys(`${apps}\\Nothing`), []);
});

test("without the library that hides it, the system pointer stays and nothing throws", () => {
  assert.equal(desktop().startMagnification(), false);
  assert.equal(desktop().showSystemCursor(false), false);
  desktop().stopMagnification();
});

function startNode(script: string): ChildProcess {
  return spawn(process.execPath, ["-e", script], { stdio: "ignore" });
}

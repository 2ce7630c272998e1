import assert from "node:assert/strict";
import { spawn } from "node:child_process";
import { test } from "node:test";
import { until } from "../../../../test/patience.ts";
import { isProcessRunning } from "../../platform/processes.ts";

/** Starts an engine, for which a shell will do, and something for the person. */
const PROGRAM = String.raw`
  import { spawn } from "node:child_process";
  import { spawnEngine } from "${new URL("./spawnEngine.ts", import.meta.url)}";
  const engine = spawnEngine({ python: "C:\\windows\\system32\\cmd.exe", pyPath: [] }, [], process.env);
  engine.stdin.write("notepad.exe\n");
  spawn("winver.exe", { detached: true, stdio: "ignore" });
  setInterval(() => {}, 1000);`;

test("an engine ends with a program that is killed, and so does all it started, but nothing else", async () => {
  const program = spawn(process.execPath, ["--input-type=module", "-e", PROGRAM], { stdio: "ignore" });
  await until(() => isProcessRunning("notepad") && isProcessRunning("winver"));
  program.kill("SIGKILL");
  await until(() => !isProcessRunning("notepad") && !isProcessRunning("cmd"));
  assert.ok(isProcessRunning("winver"));
});

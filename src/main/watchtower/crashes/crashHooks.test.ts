import { spawn } from "node:child_process";
import { once } from "node:events";
import { mkdtempSync, readFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, test } from "vitest";

const program = `
  import { installWatchtowerCrashHandlers } from ${JSON.stringify(import.meta.resolve("./crashHooks.ts"))};
  installWatchtowerCrashHandlers();
  process.stdin.once("data", () => {
    setInterval(() => process.stderr.write("a line for nobody\\n"), 5);
    setTimeout(() => Promise.reject(Object.create(null)), 50);
    setTimeout(() => process.exit(7), 300);
  });
  process.stderr.write("ready\\n");
`;

test("a program whose standard error was closed goes on, and reports its crashes alone", async () => {
  const home = mkdtempSync(join(tmpdir(), "crash-"));
  const standIn = import.meta.resolve("../../../../dev/electron/register.ts");
  const child = spawn(process.execPath, ["--import", standIn, "--input-type=module", "--eval", program], {
    env: { ...process.env, LOCALAPPDATA: home },
  });
  await once(child.stderr, "data");
  child.stderr.destroy();
  child.stdin.write("go\n");
  expect(await once(child, "exit")).toEqual([7, null]);

  const index = readFileSync(join(home, "Corvane Tarnel", "watchtower", "journal-index.jsonl"), "utf8");
  expect(index.match(/"errorCode":"\w+"/g)).toEqual(['"errorCode":"crash_main"']);
});

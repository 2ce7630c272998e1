import assert from "node:assert/strict";
import { once } from "node:events";
import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { text } from "node:stream/consumers";
import { after, test } from "node:test";
import { spawnEngine } from "../../../src/main/engine/process/spawnEngine.ts";
import { makeEngineHome } from "./home.ts";

const home = mkdtempSync(join(tmpdir(), "Côté's practice "));
after(() => rmSync(home, { recursive: true, force: true }));

async function run(...args: string[]) {
  const runtime = { python: join(home, ".venv", "Scripts", "python.exe"), pyPath: [] };
  const engine = spawnEngine(runtime, args, { ...process.env, CORVANE_CUA_HOME: home });
  assert.ok(engine.stdout && engine.stderr);
  const [output, errors, [code]] = await Promise.all([text(engine.stdout), text(engine.stderr), once(engine, "close")]);
  return { output, errors, code };
}

test("the practice's engine is a program that Windows starts, with its arguments, result and exit code", async () => {
  makeEngineHome(home);
  const probe = await run("probe");
  assert.equal(probe.code, 0, probe.errors);
  assert.equal(JSON.parse(probe.output).success, true);

  const refused = await run("probe", "--version");
  assert.equal(refused.code, 2);
  assert.match(refused.errors, /--version/);
});

import assert from "node:assert/strict";
import { spawnSync } from "node:child_process";
import { copyFileSync, existsSync, mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { dirname, join } from "node:path";
import { after, test } from "node:test";

const project = mkdtempSync(join(tmpdir(), "project-"));
after(() => rmSync(project, { recursive: true, force: true }));

/** Clears the packages away, as `npm ci` does first, and notes the Node that did it. */
const NPM = `const { mkdirSync, rmSync, writeFileSync } = require("node:fs");
  writeFileSync("ran-under", process.execPath);
  rmSync("node_modules", { recursive: true });
  mkdirSync("node_modules");`;

test("the set-up replaces the packages though it was started by the Node among them", () => {
  const ownNode = join(project, "node_modules", ".bin", "node.exe");
  for (const folder of [dirname(ownNode), join(project, "dev")]) mkdirSync(folder, { recursive: true });
  copyFileSync(process.execPath, ownNode);
  copyFileSync(new URL("./setup.mjs", import.meta.url), join(project, "dev/setup.mjs"));
  writeFileSync(join(project, "package-lock.json"), "{}");
  writeFileSync(join(project, "clear.cjs"), NPM);
  writeFileSync(join(project, "npm.cmd"), "@node clear.cjs");

  process.env.PATH = [dirname(ownNode), dirname(process.execPath), process.env.PATH].join(";");
  const { status, stderr } = spawnSync(ownNode, ["dev/setup.mjs"], { cwd: project, encoding: "utf8" });
  assert.equal(status, 0, stderr);
  assert.equal(readFileSync(join(project, "ran-under"), "utf8"), process.execPath);
  assert.equal(existsSync(ownNode), false);
});

import assert from "node:assert/strict";
import { closeSync, constants, mkdtempSync, openSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { test } from "node:test";
import { renameWhenFree } from "./wholeFile.ts";

test("a file that a virus scanner holds gets its name once that has let go, and the program works on meanwhile", async () => {
  const folder = mkdtempSync(join(tmpdir(), "scanner "));
  const [fresh, installer] = [join(folder, "Setup.exe.part"), join(folder, "Setup.exe")];
  writeFileSync(fresh, "whole");
  // Windows' own flag for a file that is shared with nobody.
  const scanner = openSync(fresh, constants.O_RDONLY | 0x10000000);
  let beats = 0;
  const work = setInterval(() => {
    beats += 1;
    if (beats === 50) closeSync(scanner);
  }, 20);
  await renameWhenFree(fresh, installer);
  clearInterval(work);
  assert.ok(beats >= 50);
  assert.equal(readFileSync(installer, "utf8"), "whole");
  rmSync(folder, { recursive: true });
});

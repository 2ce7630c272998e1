import { chmodSync, mkdirSync, writeFileSync } from "node:fs";
import { afterEach, expect, test, vi } from "vitest";
import { PracticeDesktop } from "../../../../dev/practice/desktop/PracticeDesktop.ts";
import { freshHome } from "../../../../test/support/freshHome.ts";
import { runtimeChildCount } from "../../engine/process/children.ts";
import { spawnInterpreter } from "../../engine/process/spawnEngine.ts";
import { useDesktop } from "../../platform/desktop.ts";
import { probeRuntime } from "./probe.ts";
import { classifyProbeOutcome, importErrorNamesEnginePackage, judgePair, peHeaderLooksValid } from "./probeVerdict.ts";
import { countRuntimeInterpreters, countRuntimeProcesses, releaseCuaRuntimeLocksSync } from "./runtimeLocks.ts";

vi.mock("../../engine/process/spawnEngine.ts", { spy: true });

const inHome = freshHome();
afterEach(() => useDesktop(null));

test("only a sign of damage, seen twice, counts as damage", () => {
  const seen = [
    { exitCode: -1073741515 },
    { exitCode: 3221225595 },
    { errorCode: "ENOENT" },
    { errorCode: "UNKNOWN", badImage: true },
    { errorCode: "UNKNOWN" },
    { timedOut: true, stderr: "ImportError" },
    { exitCode: null },
  ];
  expect(seen.map(classifyProbeOutcome)).toEqual(["fail", "fail", "fail", "fail", "blocked", "timeout", "unclear"]);
  expect([judgePair("fail", "fail"), judgePair("blocked", "fail")]).toEqual(["fail", "unclear"]);
  expect(importErrorNamesEnginePackage("No module named 'corvane_cua_extra'")).toBe(false);

  const head = (at: number, length = 128) => {
    const bytes = Buffer.from("MZ".padEnd(64, "\0").concat("PE").padEnd(length, "\0"));
    bytes.writeInt32LE(at, 0x3c);
    return bytes;
  };
  expect([head(64), head(64, 67), head(-1), head(60)].map(peHeaderLooksValid)).toEqual([true, false, false, false]);
});

test.each([
  ["echo ImportError >&2", 0o755, "ok"],
  ["echo 'Fatal Python error: init' >&2; exit 1", 0o755, "fail"],
  ["exit 1", 0o755, "unclear"],
  ["", 0o644, "blocked"],
])("an interpreter that does %j with mode %o is %s", async (script, mode, verdict) => {
  const python = inHome(".venv/Scripts/python.exe");
  mkdirSync(inHome(".venv/Scripts"), { recursive: true });
  writeFileSync(python, `#!/bin/sh\n${script}\n`);
  chmodSync(python, mode);
  expect([await probeRuntime(), runtimeChildCount()]).toEqual([verdict, 0]);
});

test("an empty interpreter, which Node on Windows refuses with a code of its own, is damage", async () => {
  mkdirSync(inHome(".venv/Scripts"), { recursive: true });
  writeFileSync(inHome(".venv/Scripts/python.exe"), "");
  vi.mocked(spawnInterpreter).mockImplementationOnce(() => {
    throw Object.assign(new Error("spawn EFTYPE"), { code: "EFTYPE" });
  });
  expect(await probeRuntime()).toBe("fail");
});

test("the locks take every process in the folder and no other, and give up on one that won't die", () => {
  const desktop = new PracticeDesktop();
  useDesktop(desktop);
  desktop.startProcess({ exe: "Python.exe", path: "/r/CUA-runtime/python/Python.exe" });
  desktop.startProcess({ exe: "tool.exe", path: "/r/cua-runtime/tool.exe" });
  const beside = desktop.startProcess({ exe: "python.exe", path: "/r/cua-runtime-old/python.exe" });
  expect([countRuntimeInterpreters("/r"), countRuntimeProcesses("/r")]).toEqual([1, 2]);
  expect(releaseCuaRuntimeLocksSync("/r", true)).toBe(true);
  expect(desktop.processes().map(({ pid }) => pid)).toEqual([beside]);
  desktop.startProcess({ exe: "tool.exe", path: "/r/cua-runtime/tool.exe", unkillable: true });
  expect(releaseCuaRuntimeLocksSync("/r", true)).toBe(false);
});

import { mkdirSync, mkdtempSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { delimiter, dirname, join } from "node:path";
import { afterEach, expect, test, vi } from "vitest";
import { activeEngineFolder } from "../ports.ts";
import { engineChildEnvironment, engineCommandEnvironment } from "./environment.ts";
import { clearRuntimeOverrides, setRuntimeEnvOverride } from "./overrides.ts";
import { applyEngineRuntimePaths, resolveCUARuntime } from "./runtime.ts";

const folder = mkdtempSync(join(tmpdir(), "runtime-"));
const app = vi.hoisted(() => ({ isPackaged: false, getAppPath: (): string => "" }));
vi.mock("electron", () => ({ app }));

afterEach(() => {
  vi.unstubAllEnvs();
  vi.unstubAllGlobals();
  clearRuntimeOverrides();
});

function place(...names: string[]): string {
  const path = join(folder, ...names);
  mkdirSync(dirname(path), { recursive: true });
  writeFileSync(path, "");
  return path;
}

test("the engine is looked for in its home, then in the installation, then beside the checkout", () => {
  const home = join(folder, "home");
  vi.stubEnv("CORVANE_CUA_HOME", home);
  app.getAppPath = () => join(folder, "tarnel");
  expect(() => resolveCUARuntime()).toThrow(/^The on-screen agent is not available: no engine was found/);
  const beside = place("corvane-cua", ".venv", "Scripts", "python.exe");
  expect(resolveCUARuntime()).toEqual({ python: beside, pyPath: [] });

  app.isPackaged = true;
  Object.assign(process, { resourcesPath: join(folder, "resources") });
  const shipped = join(folder, "resources", "cua-runtime");
  expect(() => resolveCUARuntime()).toThrow(
    `this Corvane Tarnel install is missing its agent runtime (expected at ${shipped}). Reinstall Corvane Tarnel.`,
  );
  const python = place("resources", "cua-runtime", "python", "python.exe");
  expect(resolveCUARuntime()).toMatchObject({ python, dllDir: expect.stringContaining(shipped) });
  expect(resolveCUARuntime().pyPath[0]).toBe(join(shipped, "corvane-cua", "src"));

  const own = place("home", ".venv", "Scripts", "python.exe");
  expect(resolveCUARuntime()).toEqual({ python: own, pyPath: [] });
  app.isPackaged = false;
});

test("a newer engine comes first, and Windows' own spelling of PATH is kept", () => {
  const runtime = { python: "python.exe", pyPath: ["modules"], dllDir: "libraries" };
  const env = applyEngineRuntimePaths({ PYTHONPATH: "inherited", Path: "system" }, runtime, "newer");
  expect(env).toEqual({
    PYTHONPATH: ["newer", "modules", "inherited"].join(delimiter),
    Path: ["libraries", "system"].join(delimiter),
  });
});

test("what stands further down in a run's environment wins", () => {
  const runtime = { python: "python.exe", pyPath: [] };
  vi.stubEnv("CORVANE_MOUSE_SPEED_MULT", "program");
  vi.stubEnv("CORVANE_CUA_BACKDROP_DIR", "left over");
  setRuntimeEnvOverride("CORVANE_MOUSE_SPEED_MULT", "doctor");
  setRuntimeEnvOverride("CORVANE_CUA_STREAM_THINKING", "doctor");
  setRuntimeEnvOverride("CORVANE_CUA_LANE_URL", "doctor");
  setRuntimeEnvOverride("CORVANE_DRY_RUN", "doctor");
  const env = engineCommandEnvironment(runtime, {
    watch: { CORVANE_CUA_STREAM_THINKING: "watch" },
    cloudLane: { CORVANE_CUA_LANE_URL: "lane" },
    override: { CORVANE_DRY_RUN: "run", PYTHONIOENCODING: "latin-1", CORVANE_WT_STAGE_DIR: "run" },
    unlessSet: { CORVANE_WT_STAGE_DIR: "journal", CORVANE_INSTALL_ID: "id" },
  });
  expect(env).toMatchObject({
    CORVANE_MOUSE_SPEED_MULT: "doctor",
    CORVANE_CUA_STREAM_THINKING: "doctor",
    CORVANE_CUA_LANE_URL: "lane",
    CORVANE_DRY_RUN: "run",
    PYTHONIOENCODING: "utf-8",
    CORVANE_WT_STAGE_DIR: "run",
    CORVANE_INSTALL_ID: "id",
  });

  activeEngineFolder.connect(() => "newer");
  const beside = engineChildEnvironment(runtime);
  expect(beside).toMatchObject({ CORVANE_MOUSE_SPEED_MULT: "doctor", PYTHONPATH: "newer" });
  expect(beside).not.toHaveProperty("CORVANE_CUA_BACKDROP_DIR");
  activeEngineFolder.connect(() => null);
});

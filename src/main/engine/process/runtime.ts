import { existsSync } from "node:fs";
import { delimiter, dirname, join } from "node:path";
import { app } from "electron";
import { CUAUnavailableError } from "../errors.ts";

/** The interpreter that runs the engine, and what it must find besides its own files. */
export interface CuaRuntime {
  python: string;
  pyPath: string[];
  dllDir?: string;
}

/** The engine home's own interpreter, else the one shipped with the program, else that of a checkout beside it. */
export function resolveCUARuntime(cuaHome = process.env.CORVANE_CUA_HOME): CuaRuntime {
  const homePython = cuaHome && venvPython(cuaHome);
  if (homePython && existsSync(homePython)) return { python: homePython, pyPath: [] };
  return app.isPackaged ? shippedRuntime() : checkoutRuntime();
}

export function resolveCUAPython(): string {
  return resolveCUARuntime().python;
}

/** Where a developer keeps the engine's source: beside the program's own. */
export function engineCheckout(): string {
  return join(dirname(app.getAppPath()), "corvane-cua");
}

/** Adds to a child's environment where the engine's modules and libraries are. A newer engine goes before the shipped one. */
export function applyEngineRuntimePaths(
  env: NodeJS.ProcessEnv,
  runtime: CuaRuntime,
  newerEngine: string | null,
): NodeJS.ProcessEnv {
  const modules = [newerEngine, ...runtime.pyPath, env.PYTHONPATH].filter(Boolean).join(delimiter);
  if (modules) env.PYTHONPATH = modules;
  if (runtime.dllDir) {
    // Windows writes it "Path", and a second spelling would hide the first.
    const path = Object.keys(env).find((name) => name.toUpperCase() === "PATH") ?? "PATH";
    env[path] = [runtime.dllDir, env[path]].filter(Boolean).join(delimiter);
  }
  return env;
}

function shippedRuntime(): CuaRuntime {
  const folder = join(process.resourcesPath, "cua-runtime");
  const python = join(folder, "python", "python.exe");
  if (!existsSync(python)) {
    throw new CUAUnavailableError(
      `this Corvane Tarnel install is missing its agent runtime (expected at ${folder}). Reinstall Corvane Tarnel.`,
    );
  }
  const site = join(folder, "site-packages");
  return {
    python,
    pyPath: [join(folder, "corvane-cua", "src"), site, join(site, "win32"), join(site, "win32", "lib")],
    dllDir: join(site, "pywin32_system32"),
  };
}

function checkoutRuntime(): CuaRuntime {
  const python = venvPython(engineCheckout());
  if (!existsSync(python)) throw new CUAUnavailableError(`no engine was found (expected at ${python})`);
  return { python, pyPath: [] };
}

function venvPython(home: string): string {
  return join(home, ".venv", "Scripts", "python.exe");
}

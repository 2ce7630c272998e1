// Tarnel as a developer has it: a folder with the program, and the engine's checkout beside it.
import { cpSync, mkdirSync, rmSync, symlinkSync } from "node:fs";
import { join } from "node:path";
import { makeEngineCheckout, makeEngineHome } from "./engine/home.ts";

const root = join(import.meta.dirname, "../..");

/**
 * Lays both out in this home. Tarnel then finds the engine, and what that has learned, where it looks by itself: it
 * warns of an engine home that the environment names.
 */
export function checkOutInPractice(home: string): { appFolder: string; engineHome: string; env: NodeJS.ProcessEnv } {
  const appFolder = join(home, "tarnel");
  rmSync(appFolder, { recursive: true, force: true });
  mkdirSync(appFolder, { recursive: true });
  cpSync(join(root, "package.json"), join(appFolder, "package.json"));
  symlinkSync(join(root, "build"), join(appFolder, "build"), "junction");
  makeEngineCheckout(join(home, "corvane-cua"));
  const engineHome = makeEngineHome(join(home, ".corvane-cua"));
  return { appFolder, engineHome, env: { CORVANE_CUA_HOME: undefined } };
}

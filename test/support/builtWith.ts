import { onTestFinished } from "vitest";
import { type BuildSettings, buildSettings } from "../../src/main/base/buildSettings.ts";

/** Gives the modules under test other build settings until the test ends. A whole program gets them by `startProgram`. */
export function builtWith(values: Partial<BuildSettings>): void {
  const before = { ...buildSettings };
  Object.assign(buildSettings, values);
  onTestFinished(() => void Object.assign(buildSettings, before));
}

import { getSettings } from "../../base/settings.ts";
import { activeEngineFolder } from "../ports.ts";
import { loadAnthropicApiKey } from "./apiKey.ts";
import { getRuntimeEnvOverrides } from "./overrides.ts";
import { applyEngineRuntimePaths, type CuaRuntime } from "./runtime.ts";

type Env = NodeJS.ProcessEnv;

/** The program's windows stay out of the engine's pictures, and the program paints the agent's pointer itself. */
const SCREEN_DEFAULTS = { CORVANE_CUA_CAPTURE_EXCLUDE: "1", CORVANE_CUA_OVERLAY: "0" };

const UTF8_OUTPUT = { PYTHONUTF8: "1", PYTHONIOENCODING: "utf-8" };

/** Only a run that drives the screen may have these. */
const RUN_ONLY = [
  "CORVANE_CUA_CAPTURE_EXCLUDE",
  "CORVANE_CUA_BACKDROP_DIR",
  "CORVANE_CUA_STDIN_CONTROL",
  "CORVANE_CUA_OVERLAY",
  "CORVANE_CUA_PROTECT_FILE",
];

interface RunEnvironment {
  /** What those who watch the run tell the engine. */
  watch: Env;
  cloudLane: Env;
  override: Env;
  /** What the engine gets unless somebody named it before. */
  unlessSet: Env;
}

/** The environment of an engine command; what stands further down wins. */
export function engineCommandEnvironment(runtime: CuaRuntime, run: RunEnvironment): Env {
  const env: Env = {
    ...process.env,
    ANTHROPIC_API_KEY: loadAnthropicApiKey() ?? undefined,
    ...SCREEN_DEFAULTS,
    ...run.watch,
    ...getRuntimeEnvOverrides(),
    ...(getSettings().agentPointerRestore === false && { CORVANE_CUA_NO_PARK_RESTORE: "1" }),
    ...run.cloudLane,
    ...run.override,
    ...UTF8_OUTPUT,
  };
  for (const [name, value] of Object.entries(run.unlessSet)) env[name] ||= value;
  return applyEngineRuntimePaths(env, runtime, activeEngineFolder());
}

/** The environment of what else runs from the engine's files. */
export function engineChildEnvironment(runtime: CuaRuntime): Env {
  const env: Env = { ...process.env, ...getRuntimeEnvOverrides(), ...UTF8_OUTPUT };
  for (const name of RUN_ONLY) delete env[name];
  return applyEngineRuntimePaths(env, runtime, activeEngineFolder());
}

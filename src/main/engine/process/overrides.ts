/** The only knobs that a recipe or the Doctor may turn. */
export const APPROVED_RUNTIME_ENV_KEYS: readonly string[] = [
  "CORVANE_MOUSE_SPEED_MULT",
  "CORVANE_PERCEPTION_MODE",
  "CORVANE_DRY_RUN",
  "CORVANE_CUA_PARK_RESTORE",
  "CORVANE_CUA_NO_PARK_RESTORE",
];

const overrides = new Map<string, string>();

/** Knobs of the engine that were turned for this session; every engine child gets them. */
export function getRuntimeEnvOverrides(): Record<string, string> {
  return Object.fromEntries(overrides);
}

export function getRuntimeEnvOverride(key: string): string | undefined {
  return overrides.get(key);
}

/** An absent value turns the knob back. */
export function setRuntimeEnvOverride(key: string, value: string | undefined): void {
  if (value === undefined) overrides.delete(key);
  else overrides.set(key, value);
}

export function clearRuntimeOverrides(): void {
  overrides.clear();
}

/** The folders that the program shares with the engine. Naming one doesn't make it. */

import { homedir } from "node:os";
import { dirname, join } from "node:path";
import { log } from "../../base/log.ts";

let warned = false;

/** Where the clinic's rules and all else that was learned lie. */
export function resolveCuaDataHome(env = process.env): string {
  return env.CORVANE_CUA_HOME || join(homedir(), ".corvane-cua");
}

/** The engine keeps its skills beside its cache. */
export function resolveSkillLibraryRoot(env = process.env): string {
  const cache = env.CORVANE_CACHE_DIR || join(resolveCuaDataHome(env), "cache");
  const root = join(dirname(cache), "skill_library");
  if (!warned && (env.CORVANE_CACHE_DIR || env.CORVANE_CUA_HOME)) {
    warned = true;
    log(
      "fleet-skills",
      `skill-library root is env-derived (${root}) via CORVANE_CACHE_DIR/CORVANE_CUA_HOME — the CUA child layers its own env at spawn, so verify both sides resolve the same library.`,
    );
  }
  return root;
}

import { globSync, statSync } from "node:fs";
import { join } from "node:path";

/** The paths in a folder that match, the one changed last in front. What has gone meanwhile is left out. */
export function newestFirst(folder: string, ...patterns: string[]): string[] {
  return patterns
    .flatMap((pattern) => globSync(pattern, { cwd: folder }))
    .flatMap((name) => {
      const path = join(folder, name);
      try {
        return { path, changed: statSync(path).mtimeMs };
      } catch {
        return [];
      }
    })
    .sort((a, b) => b.changed - a.changed)
    .map(({ path }) => path);
}

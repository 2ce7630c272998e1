import { readFileSync } from "node:fs";
import { fileURLToPath } from "node:url";
import { getCallSites } from "node:util";

/** Where each source file begins in a built script, by the comment that the build puts before it. */
const beginnings = new Map<string, { line: number; file: string }[]>();

/** Notes who is calling now. The answer names their files of the program, the nearest first, once somebody asks. */
export function noteCallers(): () => string[] {
  const sites = getCallSites(8);
  return () =>
    sites.flatMap(({ scriptName, lineNumber }) => {
      return filesIn(scriptName).findLast(({ line }) => line <= lineNumber)?.file ?? [];
    });
}

function filesIn(script: string) {
  if (!/^file:.*\/build\/main\b/.test(script)) return [];
  let files = beginnings.get(script);
  if (!files) {
    const lines = readFileSync(fileURLToPath(script), "utf8").split("\n");
    files = lines.flatMap((text, at) => (/^\/\/ \S+\.\w+$/.test(text) ? { line: at + 1, file: text.slice(3) } : []));
    // A copy: each name that was cut from the script's text would keep all of it in memory.
    beginnings.set(script, structuredClone(files));
  }
  return files;
}

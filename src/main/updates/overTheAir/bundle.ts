// Unpacks an engine's bundle: plain files and folders, and nothing outside the folder that it is given.
import { lstatSync, readdirSync, realpathSync } from "node:fs";
import { join, posix, sep, win32 } from "node:path";
import { extract } from "tar";

const PLAIN_ENTRIES = ["File", "OldFile", "Directory"];

/** Other entries are skipped in silence. One that should be written and can't be fails it: half an engine is none. */
export async function safeExtractTgz(file: string, folder: string): Promise<void> {
  await extract({
    file,
    cwd: folder,
    strict: true,
    preserveOwner: false,
    filter: (path, entry) => "type" in entry && PLAIN_ENTRIES.includes(entry.type) && staysInside(path),
  });
}

/** A second look at what was unpacked, which doesn't rely on the unpacker. */
export function assertExtractedTreeSafe(folder: string, root = realpathSync(folder)): void {
  for (const name of readdirSync(folder)) {
    const path = join(folder, name);
    const entry = lstatSync(path);
    if (entry.isSymbolicLink()) throw new Error(`symlink in bundle: ${path}`);
    if (!entry.isFile() && !entry.isDirectory()) throw new Error(`non-regular entry: ${path}`);
    if (!realpathSync(path).startsWith(root + sep)) throw new Error(`bundle entry escapes root: ${path}`);
    if (entry.isDirectory()) assertExtractedTreeSafe(path, root);
  }
}

/** By the rules of both systems, so that a bundle unpacks the same wherever it is tried. */
function staysInside(path: string): boolean {
  return [posix, win32].every(
    (rules) => rules.parse(path).root === "" && !rules.normalize(path).split(/[/\\]/).includes(".."),
  );
}

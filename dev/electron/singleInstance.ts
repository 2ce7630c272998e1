import { spawnSync } from "node:child_process";
import { createHash } from "node:crypto";
import { createServer, type Server } from "node:net";
import { text } from "node:stream/consumers";

export interface Launch {
  argv: string[];
  workingDirectory: string;
  additionalData: unknown;
}

const TELL_LIMIT_MS = 3000;
const TELL = `const [name, launch] = process.argv.slice(1);
  require("node:net").connect("\\0" + name).on("error", () => process.exit(1)).end(launch);`;

/**
 * Whether this process is the first with that user-data folder. A later one tells the first about itself. The lock is
 * a socket without a file, so that it ends with its process however that ends.
 */
export function takeInstanceLock(userData: string, launch: Launch, onLaunch: (launch: Launch) => void): Server | null {
  const name = `electron-stand-in-${createHash("sha256").update(userData).digest("hex").slice(0, 32)}`;
  const server = createServer((socket) => {
    text(socket).then(
      (said) => onLaunch(JSON.parse(said)),
      () => {},
    );
  });
  server.on("error", () => {});
  // A socket of this kind is bound before listen() returns.
  server.listen(`\0${name}`);
  if (server.listening) return server.unref();
  // The caller quits at once, so this waits until the first process has been told.
  spawnSync(process.execPath, ["-e", TELL, name, JSON.stringify(launch)], { timeout: TELL_LIMIT_MS });
  return null;
}

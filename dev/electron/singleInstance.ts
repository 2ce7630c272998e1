import { createHash } from "node:crypto";
import { connect, createServer } from "node:net";

/**
 * Whether this process is the first with that user-data folder. The lock is a socket without a file, so that it ends
 * with its process however that ends. A later process says so to the first, and must live until that is told.
 */
export function takeInstanceLock(userData: string, onLaunch: () => void): { isFirst: boolean; told: Promise<void> } {
  const address = `\0electron-stand-in-${createHash("sha256").update(userData).digest("hex").slice(0, 32)}`;
  const server = createServer((later) => {
    later.destroy();
    onLaunch();
  });
  // A socket of this kind is bound before listen() returns.
  server.on("error", () => {}).listen(address);
  if (server.unref().listening) return { isFirst: true, told: Promise.resolve() };
  const told = new Promise<void>((resolve) => {
    connect(address, resolve).on("error", () => resolve());
  });
  return { isFirst: false, told };
}

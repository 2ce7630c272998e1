import { spawn } from "node:child_process";
import { once } from "node:events";
import { createInterface } from "node:readline";
import { fileURLToPath } from "node:url";

/** What a clinic types into the settings to reach the practice's database. */
export type DatabaseLogin = {
  host: string;
  port: number;
  database: string;
  user: string;
  password: string;
};

export interface DatabaseServer {
  login: Omit<DatabaseLogin, "database">;
  stop(): Promise<void>;
}

/** A MariaDB with nothing in it yet. It ends with this process, however this process ends. */
export async function startDatabaseServer(): Promise<DatabaseServer> {
  const account = { user: "frontdesk", password: "two-molars" };
  const keeper = spawn(
    process.execPath,
    [fileURLToPath(new URL("keeper.ts", import.meta.url)), account.user, account.password],
    // A group of its own: Ctrl+C in the terminal reaches the owner, and the owner's end reaches the keeper.
    { detached: true, stdio: ["pipe", "pipe", "inherit"] },
  );
  const left = once(keeper, "exit");
  const [line] = await once(createInterface(keeper.stdout), "line");
  const { port, error } = JSON.parse(line);
  if (error) throw new Error(error);
  return {
    login: { host: "127.0.0.1", port, ...account },
    async stop() {
      keeper.stdin.end();
      await left;
    },
  };
}

import { globSync, mkdirSync, rmSync } from "node:fs";
import { homedir, tmpdir } from "node:os";
import { join } from "node:path";

/** Everything the program keeps for this Windows user. */
export function userDataFolder(): string {
  const local = process.env.LOCALAPPDATA || join(homedir(), "AppData", "Local");
  return join(local, "Corvane Tarnel");
}

/** A file or folder inside the user-data folder. */
export function userDataPath(...names: string[]): string {
  return join(userDataFolder(), ...names);
}

/** Programs that we open inherit our working folder, and no installer can replace a folder that one of them is in. */
export function leaveInstallFolder(): void {
  process.chdir(userDataFolder());
}

/** The private folder for the side files of engine runs. */
export function chartsTempDir(): string {
  const folder = join(tmpdir(), "corvane-od-charts");
  try {
    mkdirSync(folder, { recursive: true, mode: 0o700 });
  } catch {
    // The run that needs the folder reports the file it could not write.
  }
  return folder;
}

/** Deletes what runs left that ended with a killed program: patients' names and pictures, and a token of the web app. */
export function discardLeftoverRunFiles(): void {
  const folder = chartsTempDir();
  discardFolders(...globSync("*", { cwd: folder }).map((name) => join(folder, name)));
}

/** Deletes files that have served their purpose. One that somebody still holds open stays, and nobody is disturbed. */
export function discardFiles(...paths: string[]): void {
  discard(paths, { recursive: false });
}

/** The same with all that lies in them. */
export function discardFolders(...paths: string[]): void {
  discard(paths, { recursive: true });
}

function discard(paths: string[], { recursive }: { recursive: boolean }): void {
  for (const path of paths) {
    try {
      rmSync(path, { force: true, recursive });
    } catch {
      // It lies in a private folder.
    }
  }
}

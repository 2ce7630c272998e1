import { EventEmitter } from "node:events";
import { existsSync, readFileSync } from "node:fs";
import { homedir } from "node:os";
import { basename, dirname, join } from "node:path";
import { type Browser, startBrowser } from "./chromium/browser.ts";
import type { Like } from "./like.ts";
import { watchRequests } from "./network/requests.ts";
import { preventable } from "./preventable.ts";
import { takeInstanceLock } from "./singleInstance.ts";
import { openWindows } from "./window/openWindows.ts";
import { microphoneSwitches } from "./workstation/microphone.ts";

type PathName = Parameters<Electron.App["getPath"]>[0];

/** The package of the program that was started. */
const started = findPackage();
/** As under Electron, a packaged program lies in "resources/app". */
const isPackaged = basename(started.folder) === "app" && basename(dirname(started.folder)) === "resources";
if (isPackaged) Object.assign(process, { resourcesPath: dirname(started.folder) });

class App extends EventEmitter implements Like<Electron.App, App, "commandLine" | "getLoginItemSettings"> {
  readonly isPackaged = isPackaged;
  readonly commandLine: Pick<Electron.CommandLine, "appendSwitch"> = {
    appendSwitch: (name, value) => void this.#switches.push(value === undefined ? `--${name}` : `--${name}=${value}`),
  };
  name = started.name;
  /** Off, as on many a workstation of a clinic, until a test says otherwise. */
  gpuCompositing = false;

  #switches: string[] = [];
  #paths = new Map<PathName, string>();
  #lock: ReturnType<typeof takeInstanceLock> | null = null;
  #browser: Browser | null = null;
  #ready: Promise<void> | null = null;
  #openAtLogin = false;
  #quitting = false;
  #exiting = false;

  setName(name: string): void {
    this.name = name;
  }

  getAppPath(): string {
    return started.folder;
  }

  getPath(name: PathName): string {
    const path = this.#paths.get(name) ?? this.#usualPath(name);
    if (path === null) throw new Error(`Failed to get '${name}' path`);
    return path;
  }

  setPath(name: PathName, path: string): void {
    if (!existsSync(path)) throw new Error(`Failed to set '${name}' path`);
    this.#paths.set(name, path);
  }

  setAppUserModelId(): void {}

  getLoginItemSettings(): Pick<Electron.LoginItemSettings, "openAtLogin"> {
    return { openAtLogin: this.#openAtLogin };
  }

  setLoginItemSettings({ openAtLogin = false }: Electron.Settings): void {
    this.#openAtLogin = openAtLogin;
  }

  getGPUFeatureStatus(): Electron.GPUFeatureStatus {
    return { gpu_compositing: this.gpuCompositing ? "enabled" : "disabled_software" } as Electron.GPUFeatureStatus;
  }

  /** The graphics card begins to work, or its process is gone. */
  setGpuCompositing(on: boolean): void {
    this.gpuCompositing = on;
    if (on) this.emit("gpu-info-update");
    else this.emit("child-process-gone", preventable({}), { type: "GPU", reason: "crashed", exitCode: 1 });
  }

  requestSingleInstanceLock(): boolean {
    this.#lock ??= takeInstanceLock(this.getPath("userData"), async () => {
      await this.whenReady();
      this.emit("second-instance");
    });
    return this.#lock.isFirst;
  }

  whenReady(): Promise<void> {
    this.#ready ??= this.#start();
    return this.#ready;
  }

  /** Every window is asked, and may refuse. */
  quit(): void {
    if (this.#quitting || this.#exiting) return;
    const event = preventable({});
    this.emit("before-quit", event);
    if (event.defaultPrevented) return;
    this.#quitting = true;
    if (openWindows.size === 0) this.#leave();
    else for (const window of [...openWindows]) if (openWindows.has(window)) window.close();
  }

  exit(exitCode = 0): void {
    if (this.#exiting) return;
    this.#exiting = true;
    for (const window of [...openWindows]) window.destroy();
    this.emit("quit", preventable({}), exitCode);
    void this.#end(exitCode);
  }

  /** Windows ends the person's session: the windows hear of it, nobody is asked, and no event of a quit follows. */
  endSession(): void {
    for (const window of [...openWindows]) window.emit("session-end", preventable({ reasons: ["logoff"] }));
    this.#exiting = true;
    void this.#end(0);
  }

  /** A window has refused to close. */
  stay(): void {
    this.#quitting = false;
  }

  /** A window has closed. */
  windowClosed(): void {
    if (openWindows.size > 0 || this.#exiting) return;
    if (this.#quitting) this.#leave();
    else if (!this.emit("window-all-closed")) this.quit();
  }

  async #start(): Promise<void> {
    // Listeners may be added, and paths set, until the program's first turn has ended.
    await new Promise(setImmediate);
    const profile = join(this.getPath("userData"), "Browser");
    if (this.#exiting) return new Promise(() => {});
    this.#browser = await startBrowser(profile, [...microphoneSwitches(profile), ...this.#switches], () =>
      this.exit(1),
    );
    await watchRequests(this.#browser);
    this.emit("started", this.#browser);
  }

  #leave(): void {
    const event = preventable({});
    this.emit("will-quit", event);
    this.#quitting = false;
    if (!event.defaultPrevented) this.exit();
  }

  async #end(exitCode: number): Promise<void> {
    await Promise.all([this.#lock?.told, this.#browser?.close()]);
    process.exit(exitCode);
  }

  #usualPath(name: PathName): string | null {
    if (name === "appData") return process.env.APPDATA || process.env.XDG_CONFIG_HOME || join(homedir(), ".config");
    if (name === "userData") return join(this.getPath("appData"), this.name);
    return name === "desktop" ? join(homedir(), "Desktop") : null;
  }
}

export const app = new App();

function findPackage(): { folder: string; name: string } {
  let folder = process.argv[1] ?? process.cwd();
  while (!existsSync(join(folder, "package.json"))) {
    if (folder === dirname(folder)) return { folder: process.cwd(), name: "Electron" };
    folder = dirname(folder);
  }
  const { name } = JSON.parse(readFileSync(join(folder, "package.json"), "utf8"));
  return { folder, name };
}

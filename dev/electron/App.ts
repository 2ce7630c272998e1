import { spawn } from "node:child_process";
import { EventEmitter } from "node:events";
import { existsSync, readFileSync } from "node:fs";
import type { Server } from "node:net";
import { homedir, tmpdir } from "node:os";
import { dirname, join } from "node:path";
import { type Browser, startBrowser } from "./chromium/browser.ts";
import type { Like } from "./like.ts";
import { openWindows } from "./openWindows.ts";
import { preventable } from "./preventable.ts";
import { watchRequests } from "./requests.ts";
import { session } from "./sessions.ts";
import { takeInstanceLock } from "./singleInstance.ts";

type PathName = Parameters<Electron.App["getPath"]>[0];

class App extends EventEmitter implements Like<Electron.App, App, "commandLine"> {
  readonly isPackaged = false;
  readonly commandLine = new CommandLine() as CommandLine & Electron.CommandLine;
  name: string;

  #packageFile: { folder: string; name?: string; version?: string };
  #paths = new Map<PathName, string>();
  #lock: Server | null = null;
  #browser: Browser | null = null;
  #ready: Promise<void> | null = null;
  #isReady = false;
  #quitting = false;
  #exiting = false;
  #loginItem: Electron.Settings = {};
  #next: Electron.RelaunchOptions | null = null;

  constructor() {
    super();
    this.#packageFile = findPackageFile();
    this.name = this.#packageFile.name ?? "Electron";
    this.on("newListener", (event) => {
      if (event === "ready") void this.whenReady();
    });
  }

  getName(): string {
    return this.name;
  }

  setName(name: string): void {
    this.name = name;
  }

  getVersion(): string {
    return this.#packageFile.version ?? process.versions.node;
  }

  getAppPath(): string {
    return this.#packageFile.folder;
  }

  getLocale(): string {
    return "en-US";
  }

  getPath(name: PathName): string {
    const set = this.#paths.get(name);
    if (set !== undefined) return set;
    const home = homedir();
    const appData = process.env.XDG_CONFIG_HOME || join(home, ".config");
    switch (name) {
      case "home":
        return home;
      case "appData":
        return appData;
      case "userData":
        return join(appData, this.name);
      case "sessionData":
        return this.getPath("userData");
      case "logs":
        return join(this.getPath("userData"), "logs");
      case "crashDumps":
        return join(this.getPath("userData"), "Crashpad");
      case "temp":
        return tmpdir();
      case "exe":
        return process.execPath;
      case "desktop":
      case "documents":
      case "downloads":
      case "music":
      case "pictures":
      case "videos":
        return join(home, name.charAt(0).toUpperCase() + name.slice(1));
      default:
        throw new Error(`Failed to get '${name}' path`);
    }
  }

  setPath(name: PathName, path: string): void {
    if (!existsSync(path)) throw new Error(`Failed to set '${name}' path`);
    this.#paths.set(name, path);
  }

  setAppUserModelId(): void {}

  getLoginItemSettings(): Electron.LoginItemSettings {
    const openAtLogin = this.#loginItem.openAtLogin === true;
    return {
      openAtLogin,
      wasOpenedAtLogin: false,
      status: openAtLogin ? "enabled" : "not-registered",
      executableWillLaunchAtLogin: openAtLogin,
      launchItems: [],
    };
  }

  setLoginItemSettings(settings: Electron.Settings): void {
    this.#loginItem = settings;
  }

  getGPUFeatureStatus(): Electron.GPUFeatureStatus {
    const names = ["2d_canvas", "gpu_compositing", "multiple_raster_threads", "rasterization", "video_decode", "webgl"];
    return Object.fromEntries(names.map((name) => [name, "disabled_software"])) as unknown as Electron.GPUFeatureStatus;
  }

  requestSingleInstanceLock(additionalData?: Record<string, unknown>): boolean {
    if (this.#lock) return true;
    const launch = { argv: process.argv, workingDirectory: process.cwd(), additionalData };
    this.#lock = takeInstanceLock(this.getPath("userData"), launch, async (later) => {
      await this.whenReady();
      this.emit("second-instance", preventable({}), later.argv, later.workingDirectory, later.additionalData);
    });
    return this.#lock !== null;
  }

  hasSingleInstanceLock(): boolean {
    return this.#lock !== null;
  }

  releaseSingleInstanceLock(): void {
    this.#lock?.close();
    this.#lock = null;
  }

  isReady(): boolean {
    return this.#isReady;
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
    else for (const window of [...openWindows]) window.close();
  }

  exit(exitCode = 0): void {
    if (this.#exiting) return;
    this.#exiting = true;
    for (const window of [...openWindows]) window.destroy();
    this.emit("quit", preventable({}), exitCode);
    void this.#end(exitCode);
  }

  relaunch(options: Electron.RelaunchOptions = {}): void {
    this.#next = options;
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
    const profile = join(this.getPath("sessionData"), "Browser");
    if (this.#exiting) return new Promise(() => {});
    this.#browser = await startBrowser(profile, this.commandLine.switches(), () => this.exit(1));
    await watchRequests(this.#browser, session.defaultSession);
    this.emit("started", this.#browser);
    this.#isReady = true;
    this.emit("ready", preventable({}), {});
  }

  #leave(): void {
    const event = preventable({});
    this.emit("will-quit", event);
    this.#quitting = false;
    if (!event.defaultPrevented) this.exit();
  }

  async #end(exitCode: number): Promise<void> {
    await this.#browser?.close();
    if (this.#next) {
      const { execPath = process.execPath, args = process.argv.slice(1) } = this.#next;
      spawn(execPath, [...process.execArgv, ...args], { stdio: "inherit" }).unref();
    }
    process.exit(exitCode);
  }
}

class CommandLine implements Pick<Electron.CommandLine, "appendSwitch" | "getSwitchValue" | "hasSwitch"> {
  #switches = new Map<string, string | undefined>();

  appendSwitch(name: string, value?: string): void {
    this.#switches.set(name, value);
  }

  hasSwitch(name: string): boolean {
    return this.#switches.has(name) || process.argv.some((argument) => argument.split("=")[0] === `--${name}`);
  }

  getSwitchValue(name: string): string {
    const given = process.argv.find((argument) => argument.startsWith(`--${name}=`));
    return this.#switches.get(name) ?? given?.slice(name.length + 3) ?? "";
  }

  /** As the browser takes them. */
  switches(): string[] {
    return [...this.#switches].map(([name, value]) => (value === undefined ? `--${name}` : `--${name}=${value}`));
  }
}

/** The package that the started program belongs to. */
function findPackageFile(): { folder: string; name?: string; version?: string } {
  let folder = process.argv[1] ?? process.cwd();
  while (!existsSync(join(folder, "package.json"))) {
    if (folder === dirname(folder)) return { folder: process.cwd() };
    folder = dirname(folder);
  }
  const { name, productName, version } = JSON.parse(readFileSync(join(folder, "package.json"), "utf8"));
  return { folder, name: productName ?? name, version };
}

export const app = new App();

import { type ChildProcess, execFile, spawn, spawnSync } from "node:child_process";
import { once } from "node:events";
import { win32 } from "node:path";
import type { PowerShellRun } from "../../contract.ts";

const UNATTENDED = ["-NoProfile", "-NonInteractive", "-ExecutionPolicy", "Bypass"];
const outputLimit = 4 * 1024 * 1024;
const running = new Set<ChildProcess>();
process.once("exit", () => {
  for (const script of running) script.kill("SIGKILL");
});

export function runPowerShell(script: string, { inputs, timeoutMs }: PowerShellRun): Promise<string> {
  return new Promise((resolve, reject) => {
    const started = execFile(
      powerShell(),
      [...UNATTENDED, "-Command", `${inUtf8}\n${script}`],
      {
        env: { ...ownEnvironment(), ...inputs },
        timeout: timeoutMs,
        killSignal: "SIGKILL",
        maxBuffer: outputLimit,
        windowsHide: true,
      },
      (error, output) => {
        running.delete(started);
        if (error) reject(error);
        else resolve(output);
      },
    );
    running.add(started);
    // PowerShell waits for an input that stays open.
    started.stdin?.end();
  });
}

/** A missing file, a missing right and the need for an administrator all come as an event, after `spawn` has returned. */
export async function startProgram(exePath: string): Promise<void> {
  // Windows ends a child with its parent unless it is detached.
  const child = spawn(exePath, [], { cwd: win32.dirname(exePath), detached: true, stdio: "ignore" });
  child.unref();
  await once(child, "spawn");
}

export function startPowerShell(scriptFile: string, tie: (pid: number) => void): ChildProcess {
  const started = spawn(powerShell(), [...UNATTENDED, "-File", scriptFile], {
    env: ownEnvironment(),
    stdio: ["ignore", "pipe", "pipe"],
    windowsHide: true,
  });
  if (started.pid !== undefined) tie(started.pid);
  running.add(started);
  return started.once("close", () => running.delete(started));
}

/** For when the native layer is missing. */
export function killTreeByTool(pid: number): boolean {
  const kill = ["/PID", String(pid), "/T", "/F"];
  return spawnSync(systemProgram("taskkill.exe"), kill, { windowsHide: true, timeout: 4000 }).status === 0;
}

const powerShell = () => systemProgram("WindowsPowerShell", "v1.0", "powershell.exe");
const inUtf8 = "[Console]::OutputEncoding = [System.Text.Encoding]::UTF8";

/** By its full path: a program of the same name elsewhere is never taken for one of Windows' own. */
function systemProgram(...names: string[]): string {
  return win32.join(process.env.SystemRoot || "C:\\Windows", "System32", ...names);
}

/** A newer PowerShell above us would leave the path to its own modules, which Windows PowerShell can't load. */
function ownEnvironment(): NodeJS.ProcessEnv {
  return Object.fromEntries(Object.entries(process.env).filter(([name]) => name.toLowerCase() !== "psmodulepath"));
}

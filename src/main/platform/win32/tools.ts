import { type ChildProcess, execFile, spawnSync } from "node:child_process";
import { win32 } from "node:path";
import type { Desktop } from "../contract.ts";

const outputLimit = 4 * 1024 * 1024;
const running = new Set<ChildProcess>();
process.once("exit", () => {
  for (const tool of running) tool.kill("SIGKILL");
});

interface ToolRun {
  env?: NodeJS.ProcessEnv;
  timeoutMs: number;
  maxOutputBytes?: number;
}

/** Windows' own programs, by their full path: a program of the same name elsewhere is never taken for them. */
export const tools: Pick<Desktop, "queryRegistry" | "runPowerShell"> = {
  async queryRegistry(key, { value, timeoutMs }) {
    const what = value === undefined ? ["/s"] : value === "" ? ["/ve"] : ["/v", value];
    const { output } = await run(systemProgram("reg.exe"), ["query", key, ...what], { timeoutMs });
    return output || null;
  },
  async runPowerShell(script, { inputs, timeoutMs, maxOutputBytes }) {
    const { output, error } = await run(
      systemProgram("WindowsPowerShell", "v1.0", "powershell.exe"),
      ["-NoProfile", "-NonInteractive", "-ExecutionPolicy", "Bypass", "-Command", `${inUtf8}\n${script}`],
      { env: { ...ownEnvironment(), ...inputs }, timeoutMs, maxOutputBytes },
    );
    if (error) throw error;
    return output;
  },
};

/** For when the native layer is missing. */
export function killTreeByTool(pid: number): boolean {
  const kill = ["/PID", String(pid), "/T", "/F"];
  return spawnSync(systemProgram("taskkill.exe"), kill, { windowsHide: true, timeout: 4000 }).status === 0;
}

const inUtf8 = "[Console]::OutputEncoding = [System.Text.Encoding]::UTF8";

function systemProgram(...names: string[]): string {
  return win32.join(process.env.SystemRoot || "C:\\Windows", "System32", ...names);
}

/** A newer PowerShell above us would leave the path to its own modules, which Windows PowerShell can't load. */
function ownEnvironment(): NodeJS.ProcessEnv {
  return Object.fromEntries(Object.entries(process.env).filter(([name]) => name.toLowerCase() !== "psmodulepath"));
}

/** What a tool printed is handed over even when it failed: the registry's listing is of use as far as it goes. */
function run(program: string, args: string[], { env, timeoutMs, maxOutputBytes = outputLimit }: ToolRun) {
  return new Promise<{ output: string; error: Error | null }>((resolve) => {
    const limits = { timeout: timeoutMs, maxBuffer: maxOutputBytes, killSignal: "SIGKILL" } as const;
    const tool = execFile(program, args, { ...limits, env, windowsHide: true }, (error, output) => {
      running.delete(tool);
      resolve({ output, error });
    });
    running.add(tool);
    // PowerShell waits for an input that stays open.
    tool.stdin?.end();
  });
}

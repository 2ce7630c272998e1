import { log, messageOf } from "../../base/log.ts";
import type { CredentialStore, Desktop } from "../contract.ts";
import { emptyDesktop } from "../emptyDesktop.ts";
import { hearGlobalInput } from "../inputHook.ts";
import { loadKoffi } from "./koffi.ts";
import { foregroundCalls } from "./screen/foregroundThread.ts";
import { inputCalls } from "./screen/input.ts";
import { magnificationCalls } from "./screen/magnification.ts";
import { windowCalls } from "./screen/windows.ts";
import { windowsCredentials } from "./system/credentials.ts";
import { processCalls } from "./system/processes.ts";
import { registryCalls } from "./system/registry.ts";
import { signatureReport } from "./system/signatureThread.ts";
import { killTreeByTool, runPowerShell, startPowerShell, startProgram } from "./system/tools.ts";

/** Windows itself. Where its libraries can't be called, what its own programs answer is left. */
export function windowsDesktop(): Desktop {
  try {
    const koffi = loadKoffi();
    const processes = processCalls(koffi);
    return {
      available: true,
      ...windowCalls(koffi, (pid) => processes.processExeName(pid)?.toLowerCase() ?? null),
      ...foregroundCalls,
      ...inputCalls(koffi),
      ...magnificationCalls(koffi),
      ...processes,
      ...registryCalls(koffi),
      startProgram,
      signatureReport,
      runPowerShell,
      startPowerShell: (scriptFile) => startPowerShell(scriptFile, processes.endWithProgram),
      hearInput: hearGlobalInput,
      credentials: windowsCredentials(koffi),
    };
  } catch (error) {
    log("platform", `Win32 can't be called: ${messageOf(error)}`);
    return {
      ...emptyDesktop,
      runPowerShell,
      killTree: killTreeByTool,
      credentials: noCredentials(messageOf(error)),
    };
  }
}

/** Never a store in memory: it would take a password and lose it. */
function noCredentials(reason: string): CredentialStore {
  const refuse = () => {
    throw new Error(`The Windows credential store can't be reached: ${reason}`);
  };
  return { read: refuse, write: refuse, delete: refuse };
}

import { log, messageOf } from "../../base/log.ts";
import type { CredentialStore, Desktop } from "../contract.ts";
import { emptyDesktop } from "../emptyDesktop.ts";
import { hearGlobalInput } from "../inputHook.ts";
import { windowsCredentials } from "./credentials.ts";
import { foregroundCalls } from "./foregroundThread.ts";
import { inputCalls } from "./input.ts";
import { loadKoffi } from "./koffi.ts";
import { magnificationCalls } from "./magnification.ts";
import { processCalls } from "./processes.ts";
import { registryCalls } from "./registry.ts";
import { signatureReport } from "./signatureThread.ts";
import { killTreeByTool, runPowerShell, startPowerShell, startProgram } from "./tools.ts";
import { windowCalls } from "./windows.ts";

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

import { log, messageOf } from "../../base/log.ts";
import { browserWindows } from "../browsers.ts";
import type { CredentialStore, Desktop } from "../contract.ts";
import { emptyDesktop } from "../emptyDesktop.ts";
import { hearGlobalInput } from "../inputHook.ts";
import { windowsCredentials } from "./credentials.ts";
import { inputCalls } from "./input.ts";
import { loadKoffi } from "./koffi.ts";
import { processCalls } from "./processes.ts";
import { killTreeByTool, tools } from "./tools.ts";
import { windowCalls } from "./windows.ts";

/** Windows itself. Where its libraries can't be called, what its own programs answer is left. */
export function windowsDesktop(): Desktop {
  try {
    const koffi = loadKoffi();
    const processes = processCalls(koffi);
    return {
      available: true,
      ...windowCalls(koffi, (pid) => processes.processExeName(pid)?.toLowerCase() ?? null),
      ...inputCalls(koffi),
      ...processes,
      ...tools,
      hearInput: hearGlobalInput,
      enumerateChromiumBrowserWindows: () => browserWindows({ ...processes, ...tools }),
      credentials: windowsCredentials(koffi),
    };
  } catch (error) {
    log("platform", `Win32 can't be called: ${messageOf(error)}`);
    return {
      ...emptyDesktop,
      ...tools,
      killTree: killTreeByTool,
      enumerateChromiumBrowserWindows: () => browserWindows({ ...emptyDesktop, ...tools }),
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

import type { CredentialStore, Desktop } from "./contract.ts";
import { hearGlobalInput } from "./inputHook.ts";

/** What there is where nobody shows a desktop: no windows and no processes. Real keys and mouse are still heard. */
export const emptyDesktop: Desktop = {
  available: false,
  enumVisibleTitledWindows: () => [],
  findWindow: () => null,
  getForegroundWindow: () => "0",
  setForeground: async () => false,
  setForegroundAttached: async () => false,
  showWindow: () => {},
  windowBelow: () => "0",
  windowAbove: () => "0",
  placeBelow: () => false,
  className: () => "",
  isVisible: () => null,
  isCloaked: () => false,
  windowRect: () => null,
  extendedStyle: () => null,
  setExtendedStyle: () => false,
  displayAffinity: () => null,
  disableTransitions: () => {},
  lastInputAge: () => null,
  pressChord: () => false,
  releaseHeldInput: () => {},
  hearInput: hearGlobalInput,
  startMagnification: () => false,
  showSystemCursor: () => false,
  stopMagnification: () => {},
  processes: () => null,
  processExeName: () => null,
  processPath: () => null,
  killTree: () => false,
  endWithProgram: () => false,
  startProgram: async () => {
    throw new Error("Programs are only started on Windows");
  },
  signatureReport: async () => null,
  registryValue: () => null,
  registryKeys: () => [],
  runPowerShell: async () => {
    throw new Error("PowerShell is only there on Windows");
  },
  startPowerShell: () => {
    throw new Error("PowerShell is only there on Windows");
  },
  credentials: credentialsInMemory(),
};

/** Forgotten when the program ends. */
export function credentialsInMemory(): CredentialStore {
  const secrets = new Map<string, string>();
  return {
    read: (account) => secrets.get(account) ?? null,
    write: (account, secret) => void secrets.set(account, secret),
    delete: (account) => secrets.delete(account),
  };
}

// Where a practice software is installed on this workstation.
import { statSync } from "node:fs";
import { join } from "node:path";
import type { RegistryPath } from "../../platform/contract.ts";
import { desktop } from "../../platform/desktop.ts";
import type { PmsLaunchSpec } from "./launchSpecs.ts";

const PROGRAM_FILES_VARIABLES = ["ProgramW6432", "ProgramFiles", "ProgramFiles(x86)"];
const APP_PATHS: RegistryPath[] = [
  "HKLM\\SOFTWARE\\Microsoft\\Windows\\CurrentVersion\\App Paths",
  "HKLM\\SOFTWARE\\WOW6432Node\\Microsoft\\Windows\\CurrentVersion\\App Paths",
];

/** What the clinic has named, else its usual place, else what its installer told Windows. */
export function resolveExePath({ envOverrideKey, installSubpaths, appPathsKey }: PmsLaunchSpec): string | undefined {
  const programFiles = PROGRAM_FILES_VARIABLES.flatMap((name) => process.env[name] || []);
  return [
    process.env[envOverrideKey]?.trim() ?? "",
    ...programFiles.flatMap((folder) => installSubpaths.map((subpath) => join(folder, subpath))),
    resolveExePathFromRegistry(appPathsKey),
  ].find(isRunnableExe);
}

/** Installers write the path bare, or in quotes with arguments behind it. */
function resolveExePathFromRegistry(appPathsKey: string): string {
  const values = APP_PATHS.flatMap((key) =>
    ["", "Path"].map((name) => String(desktop().registryValue(`${key}\\${appPathsKey}`, name) ?? "").trim()),
  );
  const value = values.find(Boolean) ?? "";
  return /^"([^"]*)"/.exec(value)?.[1] ?? value;
}

function isRunnableExe(path: string): boolean {
  try {
    return /\.exe$/i.test(path) && statSync(path).isFile();
  } catch {
    return false;
  }
}

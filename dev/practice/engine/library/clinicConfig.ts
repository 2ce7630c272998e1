// The file in which the engine keeps what a clinic lays over its profiles, by practice software.
import { existsSync, readFileSync } from "node:fs";
import { join } from "node:path";
import { writeWhole } from "../../../../src/main/base/files/wholeFile.ts";

type Overrides = Record<string, Record<string, string>>;

export function clinicConfigFile(home: string): string {
  return join(home, "clinic_config.json");
}

/** Throws for a torn file. */
export function readOverrides(home: string): Overrides {
  const file = clinicConfigFile(home);
  return existsSync(file) ? JSON.parse(readFileSync(file, "utf8")).overrides : {};
}

/** Takes the place of the software's earlier override; null leaves it none. */
export function putOverride(home: string, pmsId: string, patch: Record<string, string> | null): void {
  const { [pmsId]: _, ...others } = readOverrides(home);
  const own = patch && { [pmsId]: { ...patch, _applied_by: "tarnel", _applied_at: new Date().toISOString() } };
  writeWhole(clinicConfigFile(home), JSON.stringify({ overrides: { ...others, ...own } }, null, 2));
}

/** How this run is to look at a software: the knob goes before the clinic's override. */
export function perceptionMode(pmsId: string): string {
  const override = readOverrides(process.env.CORVANE_CUA_HOME ?? "")[pmsId];
  return process.env.CORVANE_PERCEPTION_MODE ?? override?.perception_mode ?? "auto";
}

/** Which version of a practice software runs here, for a run's receipt: what its executable says of itself. */

import { textOr } from "../../../shared/json.ts";
import { oneLine } from "../../../shared/text.ts";
import { within } from "../../base/time/timing.ts";
import { desktop } from "../../platform/desktop.ts";

const PROBE_TIMEOUT_MS = 4000;

const PMS_PROCESS = new Map([
  ["opendental", "OpenDental"],
  ["dentrix", "Office"],
  ["eaglesoft", "PattersonEaglesoft"],
  ["abeldent", "AbelDent"],
  ["maxident", "MaxiDent"],
  ["tracker", "Tracker"],
  ["cleardent", "ClearDent"],
]);

/** Windows is asked once for each process name. An answer that comes too late for one caller serves the next. */
const versions = new Map<string, Promise<string | null>>();

/** Null when it can't be told. Never rejects. */
export async function probePmsVersion(pmsId: string): Promise<string | null> {
  const name = PMS_PROCESS.get(pmsId);
  if (!name) return null;
  const version = versions.get(name) ?? readVersion(name);
  versions.set(name, version);
  return within(version, PROBE_TIMEOUT_MS, null);
}

/** Each version once, in the order in which they were found. */
export async function probeKnownVersions(pmsIds: string[]): Promise<string[]> {
  const found: (string | null)[] = [];
  for (const pmsId of pmsIds) found.push(await probePmsVersion(pmsId));
  return [...new Set(found)].filter((version) => version !== null);
}

export function sanitizeVersion(raw: unknown): string | null {
  const version = oneLine(textOr(raw, ""));
  return /^[0-9A-Za-z][0-9A-Za-z._+\- ]{0,31}$/.test(version) && /\d/.test(version) ? version : null;
}

async function readVersion(processName: string): Promise<string | null> {
  const wanted = `${processName}.exe`.toLowerCase();
  const running = desktop()
    .processes()
    ?.find(({ exe }) => exe.toLowerCase() === wanted);
  const path = running && desktop().processPath(running.pid);
  const report = path ? await desktop().signatureReport(path) : null;
  return report && sanitizeVersion(report.productVersion);
}

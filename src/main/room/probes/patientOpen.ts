// Open Dental names the open patient in its title. Only that there is one leaves this file.
import { desktop, nativeWindowAvailable } from "../../platform/desktop.ts";

const ADAPTERS = ["open-dental", "open-dental-cua"];
/** "… - Roe, Alex - 1234" */
const OD_TITLE_PATIENT_RE = /-\s+[^,-]+?,\s+[^,-]+?\s+-\s+\d+\s*$/;
/** For when Windows won't tell whose window it is. */
const TITLE_HINT = /open\s*dental|demo database/i;

/** Null for every other practice software. */
export function probePmsPatientOpen(adapterId: string | undefined): boolean | null {
  if (!ADAPTERS.includes(adapterId ?? "") || !nativeWindowAvailable()) return null;
  return desktop()
    .enumVisibleTitledWindows()
    .filter(({ title }) => OD_TITLE_PATIENT_RE.test(title))
    .some(({ exe, title }) => (exe === null ? TITLE_HINT.test(title) : exe === "opendental.exe"));
}

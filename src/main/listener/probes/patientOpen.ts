// Open Dental names the open patient in its title. Only that there is one leaves this file.
import { OPEN_DENTAL_PATIENT_TITLE } from "../../adapters/windowTitles.ts";
import { desktop, nativeWindowAvailable } from "../../platform/desktop.ts";

const ADAPTERS = ["open-dental", "open-dental-cua"];
const OD_TITLE_PATIENT_RE = new RegExp(OPEN_DENTAL_PATIENT_TITLE);
/** For when Windows won't tell whose window it is. */
const TITLE_HINT = /open\s*dental|demo database/i;

/** Null for every other practice software. */
export function probePmsPatientOpen(adapterId: string | undefined): boolean | null {
  if (!ADAPTERS.includes(adapterId ?? "") || !nativeWindowAvailable()) return null;
  return desktop()
    .enumVisibleTitledWindows()
    .filter(({ exe, title }) => (exe === null ? TITLE_HINT.test(title) : exe === "opendental.exe"))
    .some(({ title }) => OD_TITLE_PATIENT_RE.test(title));
}

import type { Patient } from "../../../shared/records/patients.ts";
import { coreJobFor } from "../../../shared/runs/coreJobs.ts";
import { parseChartsJsonl } from "../../engine/rows/chartPatients.ts";
import { OPEN_DENTAL_CUA_SYNC_MANIFEST } from "../syncManifests.ts";
import { OPEN_DENTAL_PATIENT_TITLE, OPEN_DENTAL_TITLE } from "../windowTitles.ts";
import { type ScreenPms, screenCapabilities, statusMap } from "./screenPms.ts";
import {
  composeFriendlyError,
  elementNotFound,
  type FriendlyError,
  foregroundRefused,
  notRunning,
  toSentenceCase,
} from "./walk/friendlyErrors.ts";

export const openDental: ScreenPms = {
  descriptor: {
    id: "open-dental-cua",
    displayName: "Open Dental",
    vendor: "Open Dental Software, Inc.",
    capabilities: screenCapabilities,
    status: "configured",
    syncManifest: OPEN_DENTAL_CUA_SYNC_MANIFEST,
  },
  pmsId: "opendental",
  version: "24.4",
  exeNameWithoutExt: "OpenDental",
  mockTitlePattern: OPEN_DENTAL_PATIENT_TITLE,
  focusTitlePattern: OPEN_DENTAL_TITLE,
  accelerator: null,
  cedeSettleMs: 50,
  taskTitlePattern: OPEN_DENTAL_TITLE,
  keepsSyncedSchedule: true,
  notRunningMessage: "Open Dental is not running. Start Open Dental, log in to a database, and try again.",
  pauseLabel: "opendental-walk",
  echoTag: "cua",
  resultName: "CUA result",
  outputPrefix: "corvane_od_todays_charts",
  // The digits are Open Dental's own status codes.
  mapStatus: statusMap({
    active: ["patient", "active", "0"],
    inactive: ["nonpatient", "non patient", "inactive", "prospective", "1", "2", "5"],
    archived: ["archived", "deceased", "3", "4"],
  }),
  friendlyError: (result) => composeFriendlyError(result, friendlyErrors, toSentenceCase),
  coreJob: coreJobFor("import-todays-charts"),
};

/** The patients in a file that a walk through Open Dental has left. */
export function parseOpenDentalChartsJsonl(jsonlPath: string): Promise<Patient[]> {
  return parseChartsJsonl(jsonlPath, openDental.descriptor.id, openDental.mapStatus);
}

const friendlyErrors: FriendlyError[] = [
  {
    reason: /sub-dialogs that wouldn't close|save changes|stuck dialogs:/i,
    headline: "Close the dialog open in Open Dental",
    detail: stuckDialogs,
  },
  foregroundRefused(
    "Open Dental",
    "Click Open Dental's icon in the taskbar to focus it manually, then click Try Again.",
  ),
  notRunning("Open Dental"),
  elementNotFound({
    reason: /click target not located|not found|vlm|grounding/i,
    whose: "Open Dental's",
    causes: [
      "A different patient or module is open",
      "A modal dialog is covering the menu",
      "OD is showing a login or setup screen",
    ],
    remedy: "Get OD to its normal main screen, then click Try Again.",
  }),
];

/** The engine lists the dialogs that stay open, a line and a hyphen each. */
function stuckDialogs(reason: string): string {
  const names = [...reason.matchAll(/-[^\S\n]+(\S.*)/g)].map(([, name]) => name?.trim());
  return [
    ...(names.length > 0 ? [`Stuck on: ${names.join(", ")}`, ""] : []),
    "1. Click the dialog's X (or press Alt+F4 with the dialog focused)",
    '2. If asked "Save changes?", click No',
    "3. Click Try Again below",
  ].join("\n");
}

import type { AdapterDescriptor } from "../../../shared/records/adapter.ts";
import type { CoreJobIdentity } from "../../../shared/runs/coreJobs.ts";
import type { StatusMap } from "../../engine/rows/chartPatients.ts";
import type { PaneText } from "../../engine/rows/schedule/schedulePanes.ts";
import type { PmsWindow } from "../../tasks/screen/pmsScreen.ts";
import type { FailedRead } from "./walk/friendlyErrors.ts";

/** One practice software that the agent works on screen, and what its chart walk and its tasks need to know of it. */
export interface ScreenPms extends PmsWindow {
  descriptor: AdapterDescriptor;
  /** How the engine names the software, and the version it is told. */
  pmsId: string;
  version: string;
  /** The title of a development window that stands in for it. */
  mockTitlePattern: string;
  /** Finds the window for a popular task, which needs no patient to be open. */
  taskTitlePattern: string;
  /** A sync of today's schedule answers for the day's appointments afterwards, so it must be of today for certain. */
  keepsSyncedSchedule: boolean;
  notRunningMessage: string;
  /** Names the pause file of its walks. */
  pauseLabel: string;
  /** Before the engine's lines in the log. */
  echoTag: string;
  /** What the log calls the outcome of a walk. */
  resultName: string;
  outputPrefix: string;
  mapStatus: StatusMap;
  friendlyError(result: FailedRead): PaneText;
  /**
   * The job that corrections of this walk belong to. A walk that has one also shows the engine's single steps and tells
   * the web app of its failures.
   */
  coreJob: CoreJobIdentity | null;
  /** Only a test runs on it: a walk that fails ends at once, with no pane for a person. */
  asksNobody?: true;
}

/** What the three on-screen adapters have in common to offer. */
export const screenCapabilities: AdapterDescriptor["capabilities"] = {
  canDetect: true,
  canReadPatients: true,
  canReadAppointments: true,
  canWriteNote: false,
  canWriteOdontogram: false,
  canSmartPaste: false,
  needsCredentials: false,
};

/** A map from status words, and codes, in lower case. */
export function statusMap(words: Record<NonNullable<ReturnType<StatusMap>>, string[]>): StatusMap {
  const statuses = new Map(
    (["active", "inactive", "archived"] as const).flatMap((status) => words[status].map((word) => [word, status])),
  );
  return (text) => statuses.get(text.trim().toLowerCase());
}

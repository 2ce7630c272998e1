// What a report needs of the world around it. A caller may replace any of it for one call.
import { readFile } from "node:fs/promises";
import { getSettings } from "../../base/settings.ts";
import { sealBundle } from "../bundles/format.ts";
import { type EmitBundle, hasWebRendererUploadTarget, sendToUploadingPages } from "../bundles/handOver.ts";
import { bundleLookup } from "../bundles/runBundles.ts";
import { watchtowerDiagnosticRecordingsEnabled, watchtowerTelemetryEnabled } from "../consentGates.ts";
import { tarnelMachineLabel } from "../incidents/incident.ts";
import { broadcastRunFailed } from "./noticeMemory.ts";
import { tryConsumeAutoUploadSlot } from "./uploadSlots.ts";

export const noticeServices = {
  nowMs: () => Date.now(),
  machineLabel: tarnelMachineLabel,
  telemetryEnabled: () => watchtowerTelemetryEnabled(getSettings()),
  diagnosticRecordingsEnabled: () => watchtowerDiagnosticRecordingsEnabled(getSettings()),
  ...bundleLookup,
  sealBundle,
  readFile: (path: string): Promise<Buffer> => readFile(path),
  tryConsumeUploadSlot: () => tryConsumeAutoUploadSlot(),
  hasUploadTarget: hasWebRendererUploadTarget,
  emitBundle: sendToUploadingPages as EmitBundle,
  emitRunFailed: broadcastRunFailed,
};

export type NoticeServices = typeof noticeServices;

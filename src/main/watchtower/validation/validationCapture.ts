// Hands the recording of a run that followed a clinic's corrections to the maker, who checks that it did the right thing.
import { readFile } from "node:fs/promises";
import { getSettings, settingsCanBeRead } from "../../base/settings.ts";
import { bundleFileName } from "../bundles/bundleFiles.ts";
import { watchtowerKeyConfigured } from "../bundles/founderKey.ts";
import { type EmitBundle, handOverBundle, hasWebRendererUploadTarget } from "../bundles/handOver.ts";
import { bundleOfRun } from "../bundles/runBundles.ts";
import { watchtowerDiagnosticRecordingsEnabled } from "../consentGates.ts";

/** The terms under which a run may be reviewed. */
export const REVIEW_TERMS_VERSION = "2026-08-25";
export const VALIDATION_COMMAND_PREFIX = "valreview_";

const REFUSALS = {
  "recordings-disabled":
    "no bundle — this practice has diagnostic recordings switched off, so its corrections cannot be validated and cannot be shared",
  "terms-not-published": "no bundle — no published terms clause authorises reviewing a run",
};

type ValidationVerdict = { allowed: true } | { allowed: false; reason: keyof typeof REFUSALS; sentence: string };

export type ValidationCaptureResult =
  { captured: true; commandId: string; runId: string } | { captured: false; reason: string };

interface CaptureContext {
  clinicId: string;
  verdict?: ValidationVerdict;
  hasUploadTarget?: () => boolean;
  emitBundle?: EmitBundle;
  nowMs?: () => number;
}

/** `runId` is the journal's, as the driver tells it through `onJournalRunId`. */
export async function captureValidationBundle(
  runId: string,
  context: CaptureContext,
): Promise<ValidationCaptureResult> {
  const { verdict = mayCaptureValidationBundle(), hasUploadTarget = hasWebRendererUploadTarget } = context;
  const { clinicId, emitBundle, nowMs = Date.now } = context;
  if (!verdict.allowed) return { captured: false, reason: verdict.sentence };
  if (!hasUploadTarget()) return noBundle("nobody was signed in to upload it when the run finished");

  const path = await bundleOfRun(runId);
  if (!path) {
    return noBundle(
      watchtowerKeyConfigured() ? "this run recorded no screens" : "the run's recording could not be sealed",
    );
  }

  const now = nowMs();
  const ids = { commandId: `${VALIDATION_COMMAND_PREFIX}${runId}_${now}`, runId: validationRunId(runId) };
  try {
    const fileName = bundleFileName(clinicId, ids.runId, now);
    await handOverBundle({ ...ids, fileName }, await readFile(path), emitBundle);
    return { captured: true, ...ids };
  } catch {
    return noBundle("it could not be handed to the uploader");
  }
}

export function mayCaptureValidationBundle({
  recordingsEnabled = settingsCanBeRead() && watchtowerDiagnosticRecordingsEnabled(getSettings()),
  termsVersion = REVIEW_TERMS_VERSION,
} = {}): ValidationVerdict {
  if (!recordingsEnabled) return refusal("recordings-disabled");
  return termsVersion.trim() ? { allowed: true } : refusal("terms-not-published");
}

/** The run's id, marked so that nobody takes its bundle for a failure's. */
export function validationRunId(runId: string): string {
  return `${VALIDATION_COMMAND_PREFIX}${runId}`.slice(0, 64);
}

export function isValidationRunId(id: string): boolean {
  return id.startsWith(VALIDATION_COMMAND_PREFIX);
}

export const isValidationCommandId = isValidationRunId;

function refusal(reason: keyof typeof REFUSALS): ValidationVerdict {
  return { allowed: false, reason, sentence: REFUSALS[reason] };
}

function noBundle(why: string): ValidationCaptureResult {
  return { captured: false, reason: `no bundle — ${why}` };
}

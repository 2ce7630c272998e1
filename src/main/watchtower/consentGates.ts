import type { Settings } from "../../shared/settings.ts";
import { buildSettings } from "../base/buildSettings.ts";

// What the clinic allows, from the settings as they stand now. Callers ask at every use, so that a change in the web
// app's settings counts from the next run, report or recording on.

/** Incidents and run-failed notices may go to the web app, and a failed run's sealed bundle with them. */
export function watchtowerTelemetryEnabled(settings: Settings): boolean {
  return settings.watchtower?.telemetry !== false;
}

/** Engine runs may be recorded. */
export function watchtowerDiagnosticRecordingsEnabled(settings: Settings): boolean {
  return settings.watchtower?.diagnosticRecordings !== false;
}

/** The shadow recorder may run, and its recordings may be searched for workflows. */
export function shadowLearningEnabled(settings: Settings): boolean {
  return settings.shadowLearning?.enabled === true;
}

/** What the engine's own teach-consent record says. */
export function teachEnabled(settings: Settings): boolean {
  return settings.teach?.enabled === true;
}

/** A person may teach the agent: by a demo, or by taking over a live run. */
export function teachDemoConsented(settings: Settings): boolean {
  return teachEnabled(settings);
}

/** The terms under which consent was given when nobody is named as having given it. */
export const TOS_CONSENT_VERSION = buildSettings.agreement.version;

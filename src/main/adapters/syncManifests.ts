import type { PMSAdapter } from "../../shared/records/adapter.ts";
import type { SyncFacet, SyncManifest, SyncRung } from "../../shared/records/syncManifest.ts";

const inDatabase = (scope: SyncRung["scope"]): SyncRung[] => [
  { lane: "direct-db", scope, identityTier: "pms-id", screenTime: false },
];
const onScreen = (
  lane: SyncRung["lane"],
  scope: SyncRung["scope"],
  identityTier: SyncRung["identityTier"],
): SyncRung => ({ lane, scope, identityTier, screenTime: true });

const FULL: SyncRung["scope"] = { kind: "full" };
const TODAY: SyncRung["scope"] = { kind: "today" };
const PER_PATIENT: SyncRung["scope"] = { kind: "per-patient" };
const THREE_YEARS: SyncRung["scope"] = { kind: "window", monthsBack: 24, monthsForward: 12 };

export const OPEN_DENTAL_SYNC_MANIFEST: SyncManifest = {
  adapterId: "open-dental",
  displayName: "Open Dental",
  identityGate: { kind: "none" },
  facets: {
    roster: inDatabase(FULL),
    agenda: inDatabase(TODAY),
    history: inDatabase(THREE_YEARS),
    notes: inDatabase(THREE_YEARS),
    record: inDatabase(PER_PATIENT),
  },
  dentalDialect: "od-numeric",
};

export const OPEN_DENTAL_CUA_SYNC_MANIFEST: SyncManifest = {
  adapterId: "open-dental-cua",
  displayName: "Open Dental",
  identityGate: { kind: "title-regex" },
  facets: {
    roster: [onScreen("user-query", TODAY, "pms-id")],
    agenda: [onScreen("vision", TODAY, "pms-id")],
    record: [onScreen("user-query", PER_PATIENT, "pms-id")],
    coverage: [{ ...onScreen("vision", PER_PATIENT, "pms-id"), available: false }],
  },
  dentalDialect: "od-numeric",
};

export const DENTRIX_CUA_SYNC_MANIFEST: SyncManifest = {
  adapterId: "dentrix-cua",
  displayName: "Dentrix",
  identityGate: { kind: "title-regex" },
  facets: {
    roster: [onScreen("uia-text", TODAY, "pms-id-dom")],
    agenda: [onScreen("uia-text", TODAY, "pms-id-dom")],
  },
  dentalDialect: "od-numeric",
};

export const EAGLESOFT_CUA_SYNC_MANIFEST: SyncManifest = {
  ...DENTRIX_CUA_SYNC_MANIFEST,
  adapterId: "eaglesoft",
  displayName: "Eaglesoft",
};

/** Reading the browser's page itself is listed, and not offered yet. */
const inBrowser = (scope: SyncRung["scope"], identityTier: SyncRung["identityTier"]): SyncRung[] => [
  { ...onScreen("cdp-dom", scope, identityTier), available: false },
  onScreen("vision", scope, identityTier),
];

export const MEDESYNC_CUA_SYNC_MANIFEST: SyncManifest = {
  adapterId: "medesync-cua",
  displayName: "Medesync (TELUS Health)",
  identityGate: { kind: "url-pattern" },
  facets: {
    agenda: inBrowser(TODAY, "name-only"),
    "identity-enrich": inBrowser(PER_PATIENT, "pms-id-dom"),
    record: inBrowser(PER_PATIENT, "pms-id-dom"),
  },
};

export const SYNC_MANIFESTS: Record<string, SyncManifest> = {
  "open-dental": OPEN_DENTAL_SYNC_MANIFEST,
  "open-dental-cua": OPEN_DENTAL_CUA_SYNC_MANIFEST,
  "dentrix-cua": DENTRIX_CUA_SYNC_MANIFEST,
  eaglesoft: EAGLESOFT_CUA_SYNC_MANIFEST,
  "medesync-cua": MEDESYNC_CUA_SYNC_MANIFEST,
};

const walkOfTheDay = { roster: "listPatients", agenda: "listAppointmentsToday" } as const;

/** Which operation of an adapter brings in a facet. */
export const SYNC_FACET_METHODS: Record<string, Partial<Record<SyncFacet, keyof PMSAdapter>>> = {
  "open-dental": {
    ...walkOfTheDay,
    history: "listAppointmentsRange",
    notes: "listAllNotes",
    record: "getPatientRecord",
  },
  "open-dental-cua": { ...walkOfTheDay, record: "getPatientRecord" },
  "dentrix-cua": walkOfTheDay,
  eaglesoft: walkOfTheDay,
  "medesync-cua": {
    agenda: "runCuaPopularTask",
    record: "getPatientRecord",
    "identity-enrich": "identityEnrich",
  },
};

import type { PMSAdapter } from "../../shared/adapter.ts";
import type { SyncFacet, SyncManifest, SyncRung } from "../../shared/syncManifest.ts";

type Rung = Omit<SyncRung, "scope">;

const inDatabase: Rung = { lane: "direct-db", identityTier: "pms-id", screenTime: false };
const onScreen = (lane: SyncRung["lane"], identityTier: SyncRung["identityTier"]): Rung => ({
  lane,
  identityTier,
  screenTime: true,
});

const FULL: SyncRung["scope"] = { kind: "full" };
const TODAY: SyncRung["scope"] = { kind: "today" };
const PER_PATIENT: SyncRung["scope"] = { kind: "per-patient" };
const THREE_YEARS: SyncRung["scope"] = { kind: "window", monthsBack: 24, monthsForward: 12 };

export const OPEN_DENTAL_SYNC_MANIFEST: SyncManifest = {
  adapterId: "open-dental",
  displayName: "Open Dental",
  identityGate: { kind: "none" },
  facets: {
    roster: [{ ...inDatabase, scope: FULL }],
    agenda: [{ ...inDatabase, scope: TODAY }],
    history: [{ ...inDatabase, scope: THREE_YEARS }],
    notes: [{ ...inDatabase, scope: THREE_YEARS }],
    record: [{ ...inDatabase, scope: PER_PATIENT }],
  },
  dentalDialect: "od-numeric",
};

export const OPEN_DENTAL_CUA_SYNC_MANIFEST: SyncManifest = {
  adapterId: "open-dental-cua",
  displayName: "Open Dental",
  identityGate: { kind: "title-regex" },
  facets: {
    roster: [{ ...onScreen("user-query", "pms-id"), scope: TODAY }],
    agenda: [{ ...onScreen("vision", "pms-id"), scope: TODAY }],
    record: [{ ...onScreen("user-query", "pms-id"), scope: PER_PATIENT }],
    coverage: [{ ...onScreen("vision", "pms-id"), scope: PER_PATIENT, available: false }],
  },
  dentalDialect: "od-numeric",
};

export const DENTRIX_CUA_SYNC_MANIFEST: SyncManifest = {
  adapterId: "dentrix-cua",
  displayName: "Dentrix",
  identityGate: { kind: "title-regex" },
  facets: {
    roster: [{ ...onScreen("uia-text", "pms-id-dom"), scope: TODAY }],
    agenda: [{ ...onScreen("uia-text", "pms-id-dom"), scope: TODAY }],
  },
  dentalDialect: "od-numeric",
};

export const EAGLESOFT_CUA_SYNC_MANIFEST: SyncManifest = {
  ...DENTRIX_CUA_SYNC_MANIFEST,
  adapterId: "eaglesoft",
  displayName: "Eaglesoft",
};

/** Reading the browser's page itself is listed, and not offered yet. */
const inBrowser = (identityTier: SyncRung["identityTier"], scope: SyncRung["scope"]): SyncRung[] => [
  { ...onScreen("cdp-dom", identityTier), scope, available: false },
  { ...onScreen("vision", identityTier), scope },
];

export const MEDESYNC_CUA_SYNC_MANIFEST: SyncManifest = {
  adapterId: "medesync-cua",
  displayName: "Medesync (TELUS Health)",
  identityGate: { kind: "url-pattern" },
  facets: {
    agenda: inBrowser("name-only", TODAY),
    "identity-enrich": inBrowser("pms-id-dom", PER_PATIENT),
    record: inBrowser("pms-id-dom", PER_PATIENT),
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

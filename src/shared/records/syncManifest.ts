/** Which kinds of practice data an adapter can bring in, by which roads, and how sure of the patient each read is. */
export interface SyncManifest {
  adapterId: string;
  displayName: string;
  /** How reads make sure that they are on the right patient. */
  identityGate: { kind: "none" | "title-regex" | "url-pattern" | "dom-selector" };
  facets: Partial<Record<SyncFacet, SyncRung[]>>;
  dentalDialect?: "od-numeric" | "universal-rows";
}

export type SyncFacet = "roster" | "agenda" | "history" | "notes" | "record" | "coverage" | "identity-enrich";

/** One way to read a facet; a ladder lists them in the order to try. */
export interface SyncRung {
  lane: "direct-db" | "user-query" | "vision" | "uia-text" | "cdp-dom";
  scope: { kind: "full" | "today" | "per-patient" } | { kind: "window"; monthsBack: number; monthsForward: number };
  identityTier: "pms-id" | "pms-id-dom" | "name-dob" | "name-only";
  /** A read through this rung works the workstation's screen. */
  screenTime: boolean;
  available?: boolean;
  attendedRunnable?: boolean;
  skillTrust?: string;
  provenAt?: string;
}

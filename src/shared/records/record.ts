import type { ProseSections, RecordReadTrace, UniversalChartRow, UniversalPerioRow } from "./recordRows.ts";

/** One note read from the PMS. */
export interface Note {
  externalId: string;
  patientExternalId: string;
  encounterDate: string;
  body: string;
  noteType: "communication" | "appointment";
  kind: "communication" | "other";
  appointmentExternalId?: string;
  source: { adapterId: string };
}

/** One patient's chart in Open Dental's own numbers. */
export interface DentalChartRead {
  patientExternalId: string;
  surface: "direct-db" | "cua-user-query";
  fetchedAt: string;
  procedures: ChartProcedure[];
  toothInitials: ToothInitial[];
  /** At most three, newest first. */
  perioExams: PerioExam[];
  /** Whether each part could be read at all; a part that was read may hold nothing. */
  available: { procedures: boolean; toothInitials: boolean; perio: boolean; procNotes: boolean };
  partial?: true;
  partialNote?: string;
  demographics?: ChartDemographics;
  scope?: ChartScopeSummary;
}

export interface ChartProcedure {
  procNum: string;
  procDate: string | null;
  procStatus: number;
  treatArea: number;
  paintType: number;
  toothNum: string;
  surf: string;
  procCode: string;
  descript: string;
  provNum?: string;
  note?: string;
}

export interface ToothInitial {
  toothNum: string;
  initialType: number;
}

export interface PerioExam {
  examDate: string;
  note?: string;
  measures: PerioMeasure[];
}

export interface PerioMeasure {
  sequenceType: number;
  intTooth: number;
  toothValue: number | null;
  mb: number | null;
  b: number | null;
  db: number | null;
  ml: number | null;
  l: number | null;
  dl: number | null;
}

export interface ChartDemographics {
  firstName?: string;
  lastName?: string;
  preferredName?: string;
  dateOfBirth?: string;
  sex?: "M" | "F";
  homePhone?: string;
  workPhone?: string;
  wirelessPhone?: string;
  email?: string;
}

/** How much of a chart an on-screen read covered. */
export interface ChartScopeSummary {
  odontograms: number;
  perioExams: number;
  notesYears: number;
  cutoff: string;
  chartItemsRead: number;
  perioRead: number;
  entriesRead: number;
  perioSkipped: number;
  odontogramsSkipped: number;
  entriesSkipped: number;
  olderMore: boolean;
}

/** One patient's record as one read brought it. */
export interface RecordRead {
  identity: PatientIdentity;
  lane: "direct-db" | "user-query" | "vision";
  fetchedAt: string;
  sections: RecordSections;
  available: Partial<Record<string, boolean>>;
  partial?: true;
  partialNote?: string;
  trace?: RecordReadTrace;
}

export interface RecordSections extends ProseSections {
  dental?: DentalChartRead;
  dentalDialect?: "od-numeric" | "universal-rows";
  insurance?: InsuranceCapture;
  dentalRows?: UniversalChartRow[];
  perioRows?: UniversalPerioRow[];
  perioRowsDropped?: number;
}

/** Whom a read is about, and how sure that is. */
export interface PatientIdentity {
  tier: "pms-id" | "pms-id-dom" | "name-dob" | "name-only" | "appt-provenance";
  keys: IdentityKey[];
  displayName: string;
  demographics?: IdentityDemographics;
  gateEvidence?: GateEvidence;
}

export interface IdentityKey {
  kind: "pms-id" | "name-dob";
  adapterFamily: string;
  value: string;
}

export interface IdentityDemographics {
  firstName?: string;
  lastName?: string;
  dateOfBirth?: string;
  sex?: "male" | "female" | "unknown" | "M" | "F";
  phone?: string;
  postalCode?: string;
  /** The digits as shown. */
  age?: string;
}

/** What confirmed the patient on screen. */
type GateEvidence = "dom" | "url" | "title" | "vision" | "pane:record-read";

export interface IdentityEnrichResult {
  identities: PatientIdentity[];
  skippedRows: number;
  partial: boolean;
  detail: string;
}

/** Insurance fields read from the screen, beside the object the engine wrote. */
export interface InsuranceCapture {
  carrier?: string;
  memberId?: string;
  groupId?: string;
  subscriberName?: string;
  raw: Record<string, unknown>;
}

const MAX_RAW_DEPTH = 8;

export function insuranceCaptureHasContent(capture: InsuranceCapture | null | undefined): boolean {
  if (!capture) return false;
  const named = [capture.carrier, capture.memberId, capture.groupId, capture.subscriberName];
  return named.some((text) => text?.trim()) || holdsContent(capture.raw, 0);
}

function holdsContent(value: unknown, depth: number): boolean {
  if (typeof value === "string") return value.trim() !== "";
  if (typeof value === "number") return Number.isFinite(value);
  if (typeof value !== "object" || value === null || depth >= MAX_RAW_DEPTH) return false;
  return Object.values(value).some((inner) => holdsContent(inner, depth + 1));
}

/** Stands for a chart of which nothing could be read from the screen. */
export function unreadChart(patientExternalId: string, why: string): DentalChartRead {
  return {
    patientExternalId,
    surface: "cua-user-query",
    fetchedAt: new Date().toISOString(),
    procedures: [],
    toothInitials: [],
    perioExams: [],
    available: { procedures: false, toothInitials: false, perio: false, procNotes: false },
    partial: true,
    partialNote: why,
  };
}

interface ChartOwner {
  adapterFamily: string;
  displayName?: string;
  demographics?: IdentityDemographics;
  gateEvidence?: GateEvidence;
  insurance?: InsuranceCapture;
}

/** A dental chart as the record read it answers to. */
export function wrapDentalChartRead(chart: DentalChartRead, owner: ChartOwner): RecordRead {
  const insurance = insuranceCaptureHasContent(owner.insurance) ? owner.insurance : undefined;
  return {
    identity: {
      tier: "pms-id",
      keys: [{ kind: "pms-id", adapterFamily: owner.adapterFamily, value: chart.patientExternalId }],
      displayName: owner.displayName ?? "",
      ...(owner.demographics && { demographics: owner.demographics }),
      ...(owner.gateEvidence && { gateEvidence: owner.gateEvidence }),
    },
    lane: chart.surface === "direct-db" ? "direct-db" : "user-query",
    fetchedAt: chart.fetchedAt,
    sections: { dental: chart, dentalDialect: "od-numeric", ...(insurance && { insurance }) },
    available: { dental: true, ...(insurance && { insurance: true }) },
    ...(chart.partial && { partial: chart.partial }),
    ...(chart.partialNote !== undefined && { partialNote: chart.partialNote }),
  };
}

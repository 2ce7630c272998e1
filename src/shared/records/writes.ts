import { z } from "zod";

/** The adapter ids that a page may name. "dentrix" is accepted for older pages and has no adapter. */
export const adapterIdSchema = z.enum([
  "open-dental",
  "open-dental-cua",
  "tracker",
  "cleardent",
  "abeldent",
  "maxident",
  "dentrix",
  "dentrix-cua",
  "eaglesoft",
  "medesync-cua",
  "clipboard",
]);
export type AdapterId = z.infer<typeof adapterIdSchema>;

/** A calendar day, "YYYY-MM-DD". */
export const daySchema = z.string().regex(/^\d{4}-\d{2}-\d{2}$/);

export const patientIdSchema = z.string().min(1).max(64);

const source = z.object({ adapterId: adapterIdSchema, sessionId: z.string().optional() });

export const notePayloadSchema = z.object({
  encounterDate: z.string(),
  body: z.string().min(1).max(100_000),
  title: z.string().max(256).optional(),
  templateId: z.string().max(64).optional(),
  source,
  lane: z.enum(["note", "chart"]).optional(),
  appointmentExternalId: z.string().max(64).optional(),
  encounterStartsAt: z.string().max(40).optional(),
});
export type NotePayload = z.infer<typeof notePayloadSchema>;

export const odontogramPayloadSchema = z.object({
  encounterDate: z.string(),
  notation: z.enum(["FDI", "Universal"]),
  data: z.string().max(100_000),
  source,
  previewOnly: z.boolean().optional(),
  preferCua: z.boolean().optional(),
  appointmentExternalId: z.string().max(64).optional(),
  encounterStartsAt: z.string().max(40).optional(),
});
export type OdontogramPayload = z.infer<typeof odontogramPayloadSchema>;

export const bookingRequestSchema = z.object({
  adapterId: adapterIdSchema,
  patientId: z.string().max(64),
  patientName: z.string().max(255),
  time: z.string().min(1).max(20),
  date: daySchema.optional(),
  columns: z.array(z.string().max(120)).max(40).optional(),
  provider: z.string().max(120).optional(),
  procedure: z.string().max(255).optional(),
  idempotencyKey: z.string().max(64).optional(),
  dob: daySchema.optional(),
});
export type BookingRequest = z.infer<typeof bookingRequestSchema>;

export type PushNoteResult =
  | {
      ok: true;
      externalId: string;
      verified: boolean;
      lane: "direct-db";
      deduped: boolean;
      placement: "appointment-note" | "commlog";
      appointmentExternalId?: string;
    }
  | { ok: false; error: string };

export interface OdontogramPushResult {
  ok: boolean;
  lane: "direct-db" | "cua";
  preview?: true;
  written: WriteItemOutcome[];
  fallback: WriteItemOutcome[];
  skipped: WriteItemOutcome[];
  verifiedAll: boolean;
  coverage: PlanCoverage;
  fallbackNote?: string;
  planItems?: PlanItemPreview[];
  error?: string;
}

export interface WriteItemOutcome {
  id: string;
  kind: string;
  sourceLabel: string;
  ok: boolean;
  verified: boolean;
  detail?: string;
}

export interface PlanItemPreview {
  id: string;
  kind: string;
  sourceLabel: string;
  procCode?: string;
  confidence?: string;
}

export interface PlanCoverage {
  native: number;
  fallback: number;
  skipped: number;
  total: number;
}

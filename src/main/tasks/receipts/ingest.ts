/** Turns the engine's account of a run into a receipt. What the engine saw on screen is kept as its length only. */

import { createHmac, randomUUID } from "node:crypto";
import type { ReceiptStep, RunReceipt } from "../../../shared/channels/clinic/runs.ts";
import { isJsonObject, textOr } from "../../../shared/json.ts";
import { coerceFailure } from "../../../shared/runs/failure.ts";
import { coerceLane } from "../../../shared/runs/lane.ts";
import { coerceLedger, coerceSkillTaskSignature, coerceTime, isSafeScreenshot } from "./coerce.ts";

const MAX_STEPS = 500;
const MAX_SCREENSHOTS = 50;
const MAX_FIELD_LENGTH = 200;

interface IngestOptions {
  jobId?: string;
  /** Keeps observed values as digests under this key. */
  hmacKey?: string;
  /** Without a key, false keeps observed values as they are. */
  redact?: boolean;
  maxObservedLen?: number;
}

/** Never fails: whatever is missing or makes no sense takes its default. */
export function ingestCuaReceipt(given: unknown, options: IngestOptions = {}): RunReceipt {
  const raw = isJsonObject(given) ? given : {};
  const redaction = redactionOf(options);
  const steps: unknown[] = Array.isArray(raw.steps) ? raw.steps : [];
  const escalated = raw.escalated === true;
  const outcome = clip(textOr(raw.terminal_outcome, "")) || (escalated ? "escalated" : "unknown");
  const now = Date.now();
  const started = coerceTime(raw.started_at, now);
  const finished = coerceTime(raw.finished_at, now);
  const meta: RunReceipt["meta"] = {
    ...(started.source && { started_at_source: started.source }),
    ...(finished.source && { finished_at_source: finished.source }),
    ...(steps.length > MAX_STEPS && { steps_truncated: true }),
  };
  const screenshots = Array.isArray(raw.screenshots) ? raw.screenshots.filter(isSafeScreenshot) : [];
  const failure = outcome === "success" ? null : coerceFailure(raw.failure);
  const lane = coerceLane(raw.lane);
  const ledger = coerceLedger(raw.ledger);
  return {
    id: `rcpt_${randomUUID()}`,
    job_id: clip(options.jobId ?? textOr(raw.job_id, "")),
    pms_id: clip(textOr(raw.pms_id, "")),
    task_id: clip(textOr(raw.task_id, "")),
    started_at: started.at,
    finished_at: finished.at,
    steps: steps
      .slice(0, MAX_STEPS)
      .filter((step) => typeof step === "object" && step !== null)
      .map((step) => toStep(isJsonObject(step) ? step : {}, options)),
    terminal_outcome: outcome,
    escalated,
    redacted: redaction !== "none",
    redaction,
    ...(Object.keys(meta).length > 0 && { meta }),
    ...(screenshots.length > 0 && { screenshots: screenshots.slice(0, MAX_SCREENSHOTS) }),
    ...(failure && { failure }),
    ...(lane && { lane }),
    ...("skill_task_signature" in raw && { skill_task_signature: coerceSkillTaskSignature(raw.skill_task_signature) }),
    ...(ledger && { ledger }),
  };
}

export function lengthBucket({ length }: string): "0" | "1-8" | "9-32" | "33+" {
  if (length === 0) return "0";
  if (length <= 8) return "1-8";
  return length <= 32 ? "9-32" : "33+";
}

export function hmacObserved(text: string, key: string): string {
  return `hmac:${createHmac("sha256", key).update(text).digest("hex").slice(0, 16)}`;
}

function redactionOf({ hmacKey, redact }: IngestOptions): RunReceipt["redaction"] {
  if (hmacKey) return "hmac";
  return redact === false ? "none" : "buckets";
}

function toStep(
  { step_intent, action, contract_kind, outcome, observed }: Record<string, unknown>,
  options: IngestOptions,
): ReceiptStep {
  const { before, after } = isJsonObject(observed) ? observed : { before: null, after: textOr(observed, null) };
  return {
    intent: clip(step_intent),
    action: clip(action),
    contract_kind: clip(contract_kind),
    contract_outcome: outcome === "pass" || outcome === "fail" ? outcome : "unobservable",
    ...observedFields(asText(before), asText(after), options),
  };
}

function observedFields(before: string | null, after: string | null, options: IngestOptions): Partial<ReceiptStep> {
  if (before === null && after === null) return {};
  if (redactionOf(options) === "buckets") {
    return {
      observed_meta: {
        ...(before !== null && { before_bucket: lengthBucket(before) }),
        ...(after !== null && { after_bucket: lengthBucket(after) }),
        ...(before !== null && after !== null && { changed: before !== after }),
      },
    };
  }
  return {
    ...(before !== null && { observed_before: keptForm(before, options) }),
    ...(after !== null && { observed_after: keptForm(after, options) }),
  };
}

function keptForm(text: string, { hmacKey, maxObservedLen = MAX_FIELD_LENGTH }: IngestOptions): string {
  if (hmacKey) return hmacObserved(text, hmacKey);
  return text.length > maxObservedLen ? `${text.slice(0, maxObservedLen)}…` : text;
}

function clip(value: unknown): string {
  return (asText(value) ?? "").slice(0, MAX_FIELD_LENGTH);
}

function asText(value: unknown): string | null {
  return value === undefined || value === null ? null : textOr(value, JSON.stringify(value));
}

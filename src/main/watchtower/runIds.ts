import { randomBytes } from "node:crypto";

/** How a run id looks on its way to the web app. */
export const WIRE_RUN_ID_RE = /^run_\d{1,20}_[0-9a-f]{1,40}$/;

/** A mint of run ids that counts for itself. */
export function runIdMint(): (nowMs?: number) => string {
  let minted = 0;
  return (nowMs = Date.now()) => {
    minted += 1;
    return `run_${Math.floor(nowMs)}_${minted}${randomBytes(3).toString("hex")}`;
  };
}

/** A fresh run id. */
export const mintRunId = runIdMint();

/** The run id as given when the web app can take it, else a fresh one. */
export function normalizeRunId(runId: unknown, nowMs: number): string {
  return typeof runId === "string" && WIRE_RUN_ID_RE.test(runId) ? runId : mintRunId(nowMs);
}

/** A task or PMS id in the letters that the web app takes: 1 to 64 of them, beginning with a letter or digit. */
export function normalizeWireSlug(value: unknown, fallback: string): string {
  if (typeof value !== "string") return fallback;
  const slug = value
    .replace(/[^A-Za-z0-9._-]/g, "")
    .replace(/^[^A-Za-z0-9]+/, "")
    .slice(0, 64);
  return slug || fallback;
}

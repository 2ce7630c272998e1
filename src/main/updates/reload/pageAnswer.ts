// The web app's own word on whether it can be reloaded: how it is asked, and how much of its answer is believed.
import type { WebContents } from "electron";
import { isJsonObject } from "../../../shared/json.ts";
import { within } from "../../base/time/timing.ts";
import { isReasonSlug } from "../../webApp/claims/busyClaims.ts";
import { askInPage } from "../../webApp/pageLoad.ts";

export interface PageAnswer {
  answered: boolean;
  ok: boolean;
  reasons: string[];
  /** The deployment that the page says it runs. */
  deploymentId: string | null;
  /** Stands in for a page that has answered before and has just fallen silent. */
  silentAfterAnswer?: true;
  /** It has answered before, but has been silent for long. */
  answeredBefore?: true;
}

export type ReloadPageState = "ok" | "busy" | "silent" | "hold-over" | "silent-held";

const PAGE_ASK_TIMEOUT_MS = 2000;
const PAGE_SILENT_HOLD_MS = 10 * 60_000;
const PAGE_REASONS_MAX = 8;
const PAGE_DEPLOYMENT_ID_RE = /^[A-Za-z0-9._-]{1,128}$/;

const PAGE_PROBE_SCRIPT = `(() => {
  const silent = { v: 0, ok: false, reasons: [], deploymentId: null };
  try {
    const watch = globalThis.__corvaneVersionWatch;
    if (!watch) return silent;
    try {
      let id = typeof watch.deploymentId === "function" ? watch.deploymentId() : watch.deploymentId;
      if (typeof id !== "string" && typeof watch.state === "function") id = watch.state().own;
      if (typeof id === "string") silent.deploymentId = id;
    } catch {}
    const { ok, reasons } = watch.safeToReload();
    if (typeof ok !== "boolean") return silent;
    const first = Array.isArray(reasons) ? reasons.slice(0, 16) : [];
    return { ...silent, v: 1, ok, reasons: first.map((reason) => (typeof reason === "string" ? reason : "")) };
  } catch {
    return silent;
  }
})()`;

/** Never rejects: a page that can't be asked gives null. */
export function askPage(page: WebContents): Promise<{ raw: unknown; timedOut: boolean }> {
  const ask = async () => ({ raw: await askInPage(page, PAGE_PROBE_SCRIPT), timedOut: false });
  const asked = ask().catch(() => ({ raw: null, timedOut: false }));
  return within(asked, PAGE_ASK_TIMEOUT_MS, { raw: null, timedOut: true });
}

export function parsePageAnswer(raw: unknown): PageAnswer {
  const { v, ok, reasons, deploymentId: said } = isJsonObject(raw) ? raw : {};
  const id = typeof said === "string" ? said.trim() : "";
  const deploymentId = PAGE_DEPLOYMENT_ID_RE.test(id) ? id : null;
  if (v !== 1 || typeof ok !== "boolean") return { answered: false, ok: false, reasons: [], deploymentId };
  return { answered: true, ok, reasons: reasonsOf(Array.isArray(reasons) ? reasons : []), deploymentId };
}

/** A page that used to answer is more likely hard at work than gone, for a while. */
export function silentAfterAnswer(answer: PageAnswer, answeredBefore: boolean, silentForMs: number): PageAnswer {
  if (answer.answered || !answeredBefore) return answer;
  if (silentForMs >= PAGE_SILENT_HOLD_MS) return { ...answer, answeredBefore: true };
  return { ...answer, answered: true, ok: false, reasons: ["page-silent"], silentAfterAnswer: true };
}

export function reloadPageState(answer: PageAnswer): ReloadPageState {
  if (answer.silentAfterAnswer) return "silent-held";
  if (!answer.answered) return answer.answeredBefore ? "hold-over" : "silent";
  return answer.ok ? "ok" : "busy";
}

/** How the log tells of an answer. */
export function pageNote(answer: PageAnswer, timedOut: boolean): string {
  const timeout = timedOut ? ": timeout" : "";
  return {
    ok: "page ok",
    busy: `page busy: ${answer.reasons.join(", ") || "no reason given"}`,
    silent: `page silent${timeout}`,
    "hold-over": `page silent${timeout}, silent hold over`,
    "silent-held": `page silent after answering${timeout}`,
  }[reloadPageState(answer)];
}

/** Whatever is left out shows as "other". */
function reasonsOf(given: unknown[]): string[] {
  const slugs = [...new Set(given.filter(isReasonSlug))];
  const kept = slugs.slice(0, PAGE_REASONS_MAX);
  const isWhole = kept.length === slugs.length && given.every(isReasonSlug);
  return isWhole || kept.includes("other") ? kept : [...kept.slice(0, PAGE_REASONS_MAX - 1), "other"];
}

import { randomUUID } from "node:crypto";
import type { WebContents } from "electron";
import { IPC } from "../../shared/channels/index.ts";
import { within } from "../base/time/timing.ts";
import { sendTo, sendWhenLoaded } from "./broadcast.ts";
import { isOfOtherTarget, isWebAppUrl } from "./origin.ts";
import { liveWindows } from "./windows.ts";

const PULL_TIMEOUT_MS = 5000;
const LEAST_LIFE_MS = 60_000;
const LONGEST_CACHE_MS = 10 * 60_000;
const LIFE_WITHOUT_EXPIRY_MS = 5 * 60_000;

type CloudAuthState = "unknown" | "available" | "unavailable";

let cached: { token: string; lifeMs: number; pulledAtMs: number } | null = null;
let state: CloudAuthState = "unknown";
let pulling: Promise<string | null> | null = null;
/** Counts the switches of person, clinic or web app. An answer from before a switch belongs to nobody any more. */
let era = 0;
const questions = new Map<string, (from: WebContents, token: string | null) => void>();

/** The web app's token, or null when no page has one. Never rejects. */
export async function getAppJwt({ minRemainingMs = 0 } = {}): Promise<string | null> {
  const leastLife = Math.max(LEAST_LIFE_MS, minRemainingMs);
  const ageMs = performance.now() - (cached?.pulledAtMs ?? 0);
  if (cached && ageMs < LONGEST_CACHE_MS && cached.lifeMs - ageMs > leastLife) return cached.token;
  pulling ??= pull();
  return pulling;
}

/** Forgets the token: another person, clinic or web app is there now. */
export function invalidateAppJwt(): void {
  era += 1;
  cached = null;
  pulling = null;
  state = "unknown";
}

/** Forgets a token that the web app has refused, and no newer one: others may be waiting for that, or have it. */
export function forgetRefusedJwt(token: string): void {
  if (cached?.token !== token) return;
  cached = null;
  state = "unknown";
}

export function cloudAuthState(): CloudAuthState {
  return state;
}

/** A page's answer to the question of that id; whether anybody still waited for it. */
export function takeTokenAnswer(from: WebContents, id: string, token: string | null): boolean {
  const take = questions.get(id);
  take?.(from, token);
  return take !== undefined;
}

async function pull(): Promise<string | null> {
  const asked = era;
  const token = await askPages().catch(() => null);
  if (asked !== era) return null;
  pulling = null;
  state = token ? "available" : "unavailable";
  cached = token ? { token, lifeMs: lifeOf(token), pulledAtMs: performance.now() } : null;
  return token;
}

/** The first token that a page of the web app answers with; null once all have none, or after five seconds. */
async function askPages(): Promise<string | null> {
  const windows = liveWindows().filter(({ webContents }) => hasTargetsToken(webContents.getURL()));
  if (windows.length === 0) return null;
  const [id, early] = [randomUUID(), randomUUID()];
  const waiting = new Set(windows.map((window) => window.webContents));
  const answer = Promise.withResolvers<string | null>();
  questions.set(id, (from, token) => {
    waiting.delete(from);
    if (token || waiting.size === 0) answer.resolve(token || null);
  });
  // A picture that never arrives keeps its page loading for ever. One that has no token yet is asked again after the load.
  questions.set(early, (_, token) => token && answer.resolve(token));
  for (const window of windows) {
    if (window.webContents.isLoadingMainFrame()) sendTo(window, IPC.EVENT_TOKEN_REQUESTED, { id: early });
    sendWhenLoaded(window, IPC.EVENT_TOKEN_REQUESTED, { id });
  }
  return within(answer.promise, PULL_TIMEOUT_MS, null).finally(() => {
    questions.delete(id);
    questions.delete(early);
  });
}

/** The token is sent to the target, which must never get the other one's. */
function hasTargetsToken(address: string): boolean {
  return isWebAppUrl(address) && !isOfOtherTarget(address);
}

/** A token's times are the server's. Where this clock is slow, it still lives no longer than it was made for. */
function lifeOf(token: string): number {
  try {
    const { exp, iat } = JSON.parse(Buffer.from(token.split(".")[1] ?? "", "base64url").toString());
    if (!Number.isFinite(exp)) return LIFE_WITHOUT_EXPIRY_MS;
    const leftMs = exp * 1000 - Date.now();
    return Number.isFinite(iat) ? Math.min(leftMs, (exp - iat) * 1000) : leftMs;
  } catch {
    return LIFE_WITHOUT_EXPIRY_MS;
  }
}

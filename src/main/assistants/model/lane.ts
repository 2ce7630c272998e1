// The two ways to the model service: straight with the workstation's own key, or through the web app with its token.
import { app } from "electron";
import { buildSettings } from "../../base/buildSettings.ts";
import { httpRequest } from "../../base/http.ts";
import { loadAnthropicApiKey } from "../../engine/process/apiKey.ts";
import { cloudAuthState, forgetRefusedJwt, getAppJwt } from "../../webApp/appJwt.ts";
import { appTargetBase } from "../../webApp/origin.ts";
import type { ModelRequest } from "./messages.ts";

export type AdvisorLane = { mode: "local"; apiKey: string } | { mode: "cloud" };

/** Long enough for the longest reply that may be asked for. */
const REPLY_LIMIT_MS = 5 * 60_000;

export async function resolveAdvisorLane(): Promise<AdvisorLane | null> {
  const apiKey = loadAnthropicApiKey();
  if (apiKey) return { mode: "local", apiKey };
  return (await getAppJwt()) ? { mode: "cloud" } : null;
}

/** Asks no page: a sign-in that nobody has tried yet counts as good. */
export function isAdvisorLaneLikelyAvailable(): boolean {
  return loadAnthropicApiKey() !== null || cloudAuthState() !== "unavailable";
}

export function advisorUnavailableMessage(): string {
  const message =
    "The Corvane assistant is unavailable right now — check that you're signed in and online, or contact Corvane support.";
  if (app.isPackaged) return message;
  return `${message} (Dev hint: set ANTHROPIC_API_KEY in the environment or corvane-cua/.env for the direct lane, or sign in to the app so the Tarnel can use the /api/tarnel/assistant proxy.)`;
}

/** Answers the response whatever its status. A token that the web app refuses is replaced once. */
export async function postAnthropicMessages(lane: AdvisorLane, request: ModelRequest): Promise<Response> {
  const body = JSON.stringify(request);
  if (lane.mode === "local") {
    const headers = { "x-api-key": lane.apiKey, "anthropic-version": "2023-06-01" };
    return post(new URL("/v1/messages", buildSettings.modelServiceOrigin), headers, body);
  }
  const token = await signedInToken();
  const first = await postWithToken(token, body);
  if (first.status !== 401) return first;
  first.body?.cancel().catch(() => {});
  forgetRefusedJwt(token);
  return postWithToken(await signedInToken(), body);
}

async function signedInToken(): Promise<string> {
  const token = await getAppJwt();
  if (!token) throw new Error("the Corvane sign-in expired mid-request — sign in again and re-ask");
  return token;
}

function postWithToken(token: string, body: string): Promise<Response> {
  return post(new URL("/api/tarnel/assistant", appTargetBase()), { Authorization: `Bearer ${token}` }, body);
}

function post(address: URL, login: Record<string, string>, body: string): Promise<Response> {
  const headers = { "Content-Type": "application/json", ...login };
  return httpRequest(address, { method: "POST", headers, body, timeoutMs: REPLY_LIMIT_MS });
}

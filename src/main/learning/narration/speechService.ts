// The speech service: how to be let in, where its live captions are, and the transcription of a whole recording.
import { isJsonObject, parseJsonObject } from "../../../shared/json.ts";
import { buildSettings } from "../../base/buildSettings.ts";
import { type HttpOptions, httpRequest } from "../../base/http.ts";
import { messageOf } from "../../base/log.ts";
import { getAppJwt } from "../../webApp/appJwt.ts";
import { appTargetBase } from "../../webApp/origin.ts";

const TOKEN_TIMEOUT_MS = 15_000;
const TRANSCRIBE_TIMEOUT_MS = 120_000;
const LISTEN = "/v1/listen?model=nova-3&smart_format=true&punctuate=true";

export interface TranscriptionAuth {
  scheme: "Token" | "Bearer";
  credential: string;
}

/** In seconds from the start of the recording. */
export interface NarrationUtterance {
  startSec: number;
  endSec: number;
  text: string;
}

export function liveCaptionsAddress(): string {
  return `${buildSettings.speechStreamOrigin}${LISTEN}&interim_results=true`;
}

/** The live lane's credential goes into a page, so it is never the key of this computer. */
export async function resolveDeepgramAuth(
  lane: "batch" | "live" = "batch",
  signal?: AbortSignal,
): Promise<TranscriptionAuth> {
  const localKey = process.env.DEEPGRAM_API_KEY?.trim();
  if (lane === "batch" && localKey) return { scheme: "Token", credential: localKey };
  const jwt = await getAppJwt();
  if (!jwt && lane === "live") throw new Error("live captions unavailable: not signed in to Corvane");
  if (!jwt) throw new Error("transcription unavailable: not signed in to Corvane and no local Deepgram key");

  const route = new URL("/api/deepgram-token", appTargetBase());
  const response = await askAs({ scheme: "Bearer", credential: jwt }, route, { timeoutMs: TOKEN_TIMEOUT_MS, signal });
  if (!response.ok) throw new Error(`transcription token mint failed (HTTP ${response.status})`);
  const { token, authScheme } = parseJsonObject(await response.text()) ?? {};
  if (typeof token !== "string" || !token) throw new Error("transcription token mint returned no token");
  if (token === localKey) throw new Error("live captions unavailable: no short-lived grant available");
  return { scheme: authScheme === "bearer" ? "Bearer" : "Token", credential: token };
}

export async function transcribeDemoNarration(
  audio: Uint8Array<ArrayBuffer>,
  mimeType: string,
  signal?: AbortSignal,
): Promise<NarrationUtterance[]> {
  const auth = await resolveDeepgramAuth("batch", signal);
  const response = await askAs(auth, `${buildSettings.speechOrigin}${LISTEN}&utterances=true`, {
    method: "POST",
    headers: { "Content-Type": mimeType || "audio/webm" },
    body: audio,
    timeoutMs: TRANSCRIBE_TIMEOUT_MS,
    signal,
  });
  if (!response.ok) throw new Error(`Deepgram prerecorded transcription failed (HTTP ${response.status})`);
  return utterancesFromDeepgram(parseJsonObject(await response.text()));
}

/** A result without a list of utterances gives its whole transcript as one. */
export function utterancesFromDeepgram(body: unknown): NarrationUtterance[] {
  const { utterances, channels } = fieldsOf(fieldsOf(body).results);
  if (Array.isArray(utterances)) {
    return utterances.map(fieldsOf).flatMap(({ start, end, transcript }) => {
      return isSeconds(start) && isSeconds(end) ? utterance(start, end, transcript) : [];
    });
  }
  const { transcript, words } = itemOf(itemOf(channels, 0).alternatives, 0);
  const [{ start }, { end }] = [itemOf(words, 0), itemOf(words, -1)];
  const startSec = isSeconds(start) ? start : 0;
  return utterance(startSec, isSeconds(end) ? end : startSec, transcript);
}

function utterance(startSec: number, endSec: number, transcript: unknown): NarrationUtterance[] {
  const text = typeof transcript === "string" ? transcript.trim() : "";
  return text ? [{ startSec, endSec: Math.max(startSec, endSec), text }] : [];
}

const isSeconds = (value: unknown): value is number => Number.isFinite(value);
const fieldsOf = (value: unknown) => (isJsonObject(value) ? value : {});
const itemOf = (list: unknown, index: number) => fieldsOf(Array.isArray(list) ? list.at(index) : null);

/** A header that can't be sent is quoted in the failure, and failures are logged. */
async function askAs({ scheme, credential }: TranscriptionAuth, address: string | URL, request: HttpOptions) {
  try {
    const headers = { ...request.headers, Authorization: `${scheme} ${credential}` };
    return await httpRequest(address, { ...request, headers });
  } catch (error) {
    throw messageOf(error).includes(credential.trim()) ? new Error("the credential is malformed") : error;
  }
}

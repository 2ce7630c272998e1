import { afterEach, expect, test, vi } from "vitest";
import { getAppJwt } from "../../webApp/appJwt.ts";
import { resolveDeepgramAuth, transcribeDemoNarration } from "./speechService.ts";

const route = vi.hoisted(() => ({ answer: () => new Response() }));
vi.mock("../../webApp/appJwt.ts", () => ({ getAppJwt: vi.fn(async () => "jwt") }));
vi.mock("../../base/http.ts", () => ({
  httpRequest: async (_: string, { headers }: RequestInit) => new Headers(headers) && route.answer(),
}));
afterEach(() => vi.unstubAllEnvs());

test.each([
  [{ token: "t", authScheme: "bearer" }, "Bearer t"],
  [{ token: "t", authScheme: "Bearer" }, "Token t"],
  [{ token: "local" }, "live captions unavailable: no short-lived grant available"],
  [{ token: "" }, "transcription token mint returned no token"],
])("with a local key, live captions get from the grant %j: %s", async (grant, outcome) => {
  vi.stubEnv("DEEPGRAM_API_KEY", "local");
  route.answer = () => Response.json(grant);
  const got = resolveDeepgramAuth("live").then(({ scheme, credential }) => `${scheme} ${credential}`);
  expect(await got.catch((error) => error.message)).toBe(outcome);
});

test("a failure says what is missing, and never the credential", async () => {
  vi.mocked(getAppJwt).mockResolvedValueOnce(null);
  await expect(resolveDeepgramAuth()).rejects.toThrow("not signed in to Corvane and no local Deepgram key");
  route.answer = () => new Response(null, { status: 503 });
  await expect(resolveDeepgramAuth()).rejects.toThrow("transcription token mint failed (HTTP 503)");
  vi.stubEnv("DEEPGRAM_API_KEY", "sec\nret");
  await expect(transcribeDemoNarration(new Uint8Array(1), "")).rejects.toThrow(/^the credential is malformed$/);
});

import { expect, test } from "vitest";
import { resolveCaptureShieldRelease, resolveCaptureShieldRequest } from "./holdRules.ts";

const NOW = 1_000_000;

test.each<[fields: object, heldFor: number, holdsFor: number]>([
  [{}, 0, 900],
  [{ holdMs: 20 }, 0, 100],
  [{ holdMs: "long", hold_ms: 60_000 }, 0, 5000],
  [{ deadline_ms: 300 }, 0, 900],
  [{ holdMs: 2000, deadlineMs: 3000 }, 0, 3000],
  [{ holdMs: 200 }, 4000, 4000],
  [{ holdMs: 200 }, 9000, 5000],
])("a request with %j, while held for %i ms, holds for %i ms", (fields, heldFor, holdsFor) => {
  const request = resolveCaptureShieldRequest(JSON.stringify({ nonce: " a.1_-Z ", ...fields }), NOW, NOW + heldFor);
  expect(request).toEqual({ nonce: "a.1_-Z", holdUntilMs: NOW + holdsFor });
});

test("a request without a usable nonce is none", () => {
  const nonces = ["", "a b", "a/b", "é", "n".repeat(65), 7].map((nonce) => JSON.stringify({ nonce }));
  for (const text of [...nonces, "", "null", "[]", '"a"', '{"nonce": "a']) {
    expect(resolveCaptureShieldRequest(text, NOW, 0), text).toBeNull();
  }
});

test("a release only shortens, and only the hold that it names", () => {
  expect(resolveCaptureShieldRelease('{"nonce":"old"}', "new", NOW, NOW + 900)).toBeNull();
  expect(resolveCaptureShieldRelease('{"nonce":"new"}', "new", NOW, NOW + 900, 0)).toBe(NOW);
  expect(resolveCaptureShieldRelease("no JSON", "new", NOW, NOW + 900)).toBe(NOW + 150);
  expect(resolveCaptureShieldRelease("", "new", NOW, NOW + 50)).toBe(NOW + 50);
});

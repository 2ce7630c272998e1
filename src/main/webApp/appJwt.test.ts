/*
 * Exercises the token cache against fake windows whose pages answer through takeTokenAnswer, just
 * as real replies come in. The module under test keeps its cached token, running pull and state
 * between tests, so every test starts by emptying the window list and invalidating what was
 * learned. Time is faked, because a token's remaining life and the five second wait both depend on
 * the clock.
 */
import type { BrowserWindow, WebContents } from "electron";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { cloudAuthState, forgetRefusedJwt, getAppJwt, invalidateAppJwt, takeTokenAnswer } from "./appJwt.ts";

/**
 * vi.mock is lifted above the imports, so the list its factory closes over has to be hoisted as
 * well. Tests change this one array in place, and never replace it.
 */
const windows = vi.hoisted((): BrowserWindow[] => []);
vi.mock("./windows.ts", () => ({ liveWindows: () => windows }));

beforeEach(() => {
  vi.useFakeTimers();
  windows.length = 0;
  invalidateAppJwt();
});
afterEach(() => {
  vi.useRealTimers();
});

/** Opens a window of the web app; `answer` is what its page does when it is asked. */
function open(answer: (reply: (token: string | null) => void) => void, more = {}) {
  // The reply carries the same page object that liveWindows hands out, since askPages strikes
  // pages off its waiting set by identity.
  const send = vi.fn((_channel: string, { id }: { id: string }) =>
    answer((token) => takeTokenAnswer(page as unknown as WebContents, id, token)),
  );
  const page = {
    // A loopback address over http counts as the web app, so this window gets asked.
    getURL: () => "http://localhost:4319/",
    isLoadingMainFrame: () => false,
    isCrashed: () => false,
    send,
    ...more,
  };
  windows.push({ isDestroyed: () => false, webContents: page } as unknown as BrowserWindow);
  return send;
}

/**
 * Only the middle part is ever decoded, so the outer two can be plain words.
 */
const tokenWith = (claims: object) => `head.${Buffer.from(JSON.stringify(claims)).toString("base64url")}.seal`;

test.each([
  ["says only when it ends", (now: number) => ({ exp: now + 180 })],
  ["is from a server an hour ahead of this clock", (now: number) => ({ iat: now + 3600, exp: now + 3600 + 180 })],
])("one question serves everybody while the token, which %s, has a minute to live", async (_, claimsAt) => {
  const asked = open((reply) => reply(tokenWith(claimsAt(Date.now() / 1000))));
  const [first, second] = await Promise.all([getAppJwt(), getAppJwt()]);
  expect(first).toBe(second);
  // Both tokens live 180 seconds: the second has 3780 left by this clock, but exp minus iat caps
  // it. At 119 seconds 61 remain, more than the minute required; at 120 exactly 60 remain, which
  // is too little, so the page is asked again.
  vi.advanceTimersByTime(119_000);
  expect(await getAppJwt()).toBe(first);
  expect(asked).toHaveBeenCalledTimes(1);
  vi.advanceTimersByTime(1000);
  expect(await getAppJwt()).not.toBe(first);
});

test("the first page that has a token answers for all; silent ones are waited for five seconds", async () => {
  open(() => {});
  const silence = getAppJwt();
  await vi.advanceTimersByTimeAsync(5000);
  expect(await silence).toBeNull();
  expect(cloudAuthState()).toBe("unavailable");

  // The silent window from above is still listed. The null leaves it waiting, and the token then
  // settles the question without any time passing.
  open((reply) => reply(null));
  open((reply) => reply("token"));
  expect(await getAppJwt()).toBe("token");
  expect(cloudAuthState()).toBe("available");
});

test("a page that still loads is asked at once, but only its no after the load counts", async () => {
  let loaded = () => {};
  const loading = {
    isLoadingMainFrame: () => true,
    once: (_event: string, call: () => void) => (loaded = call),
  };
  // The null answers the early question, which ignores it; the token answers the one sent after
  // the load.
  const tokens = [null, "token"];
  const asked = open((reply) => reply(tokens.shift() ?? null), loading);
  const token = getAppJwt();
  expect(asked).toHaveBeenCalledTimes(1);
  loaded();
  expect(await token).toBe("token");
});

test("a page that can't be asked is asked anew the next time", async () => {
  // Throws once, then returns undefined, which reads as not loading. The failed pull must still
  // clear the running promise, or the second call would get the same null.
  const isLoadingMainFrame = vi.fn().mockImplementationOnce(() => {
    throw new Error("Render frame was disposed");
  });
  open((reply) => reply("token"), { isLoadingMainFrame });
  expect([await getAppJwt(), await getAppJwt()]).toEqual([null, "token"]);
});

test("a token from before another person signed in is given to nobody", async () => {
  const replies: ((token: string) => void)[] = [];
  open((reply) => replies.push(reply));
  const before = getAppJwt();
  invalidateAppJwt();
  const after = getAppJwt();
  // The newer question is answered first. The old answer then arrives in a past era, so it yields
  // null and must not overwrite the cached token.
  replies[1]?.("new person");
  replies[0]?.("old person");
  expect([await before, await after, await getAppJwt()]).toEqual([null, "new person", "new person"]);
});

test("two requests that are refused at once wait for one new token, and a late refusal doesn't cost it", async () => {
  const replies: ((token: string) => void)[] = [];
  open((reply) => replies.push(reply));
  const pulled = getAppJwt();
  replies[0]?.("old");
  await pulled;
  forgetRefusedJwt("old");
  const first = getAppJwt();
  // Nothing is cached at this moment, so the refusal changes nothing and the second request joins
  // the pull already running.
  forgetRefusedJwt("old");
  const second = getAppJwt();
  for (const reply of replies.slice(1)) reply("new");
  expect([await first, await second]).toEqual(["new", "new"]);
  forgetRefusedJwt("old");
  // Two questions in all: one brought the old token, one the new.
  expect([await getAppJwt(), replies.length]).toEqual(["new", 2]);
});

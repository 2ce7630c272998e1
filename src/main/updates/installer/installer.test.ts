import { once } from "node:events";
import { existsSync, mkdirSync, readdirSync, renameSync, statSync, symlinkSync } from "node:fs";
import { createServer, type ServerResponse } from "node:http";
import type { AddressInfo } from "node:net";
import { expect, onTestFinished, test, vi } from "vitest";
import { until } from "../../../../test/patience.ts";
import { freshHome } from "../../../../test/support/freshHome.ts";
import { downloadToFile, fetchText, parseYaml } from "./feed.ts";
import { parseRelaunchMarker } from "./relaunchState.ts";
import { channelFileUrl, parseLatestYml, resolveFeedConfig } from "./release.ts";
import { signatureVerdict } from "./signature.ts";

vi.mock("node:fs", { spy: true });

const inHome = freshHome();
const BASE = "https://feed.example/app/";
const sha512 = `${"A".repeat(86)}==`;

async function serve(answer: (response: ServerResponse) => void): Promise<string> {
  const server = createServer((_request, response) => answer(response)).listen(0, "127.0.0.1");
  onTestFinished(() => server.close().closeAllConnections());
  await once(server, "listening");
  return `http://127.0.0.1:${(server.address() as AddressInfo).port}/`;
}

test("the feed is the override's or the packaged one, never a guess", () => {
  const yml = { provider: "generic", url: "https://feed.example/app?key=1", channel: "a/b" };
  expect(channelFileUrl(resolveFeedConfig(yml, " ") as never, 0)).toBe(`${BASE}latest.yml?key=1`);
  expect(channelFileUrl(resolveFeedConfig(null, BASE) as never, 63)).toBe(`${BASE}latest.yml?noCache=1v`);
  expect([resolveFeedConfig(yml, "ftp://x"), resolveFeedConfig({ ...yml, provider: "s3" })]).toEqual([null, null]);
});

test.each([
  [["a.zip", "b.EXE"], "b.EXE"],
  [["https://other.example/a.exe", "b.exe"], undefined],
  [["http://feed.example/app/a.exe"], undefined],
  [["a%20b.exe"], undefined],
  [["..%5Ca.exe"], undefined],
  [["%zz.exe"], undefined],
  [[], "old.exe"],
])("of %j the installer is %s", (urls, fileName) => {
  const doc = { version: "1.2.3", files: urls.map((url) => ({ url, sha512 })), path: "old.exe", sha512 };
  expect(parseLatestYml(doc, BASE)?.installer.fileName).toBe(fileName);
});

test.each([
  [{}, "ok"],
  [{ productVersion: "" }, "ok"],
  [{ status: "NotTrusted" }, "signature_invalid"],
  [{ subject: 'CN="a, ""B""", C=CA' }, "publisher_mismatch"],
  [{ subject: 'CN="A, ""B"""' }, "publisher_mismatch"],
  [{ subject: 'O="x, CN=A, ""B""", C=CA' }, "publisher_mismatch"],
  [{ productVersion: "1.4.20" }, "version_mismatch"],
])("a signature with %j is %s; without a publisher none passes", (change, verdict) => {
  const report = { status: "Valid", subject: 'c=CA, L=X, CN="A, ""B"""', productVersion: "1.4.2.0", ...change };
  expect(signatureVerdict(report, "1.4.2-beta.1", 'CN="A, ""B""", C=CA')).toBe(verdict);
  expect(signatureVerdict(report, "1.4.2", "")).not.toBe("ok");
});

test("a marker counts for half an hour", () => {
  const marker = { v: 1, lane: "night", atMs: 0, window: "normal", shortcuts: ["desktop", "x", "desktop"] };
  const shortcutsAt = (minutes: number) => parseRelaunchMarker(marker, minutes * 60_000)?.shortcuts;
  expect([29, 31, -0.5, -2].map(shortcutsAt)).toEqual([["desktop"], undefined, ["desktop"], undefined]);
  expect(parseRelaunchMarker({ ...marker, v: 2 }, 0)).toBeNull();
});

test("a channel file that is too large or nested without end is refused, and doesn't hold up the program", async () => {
  const url = await serve((response) => response.end("key: 1\n".repeat(40_000)));
  await expect(fetchText(url)).rejects.toThrow("too_large");
  for (const opening of ["? ", "["]) expect(parseYaml(opening.repeat(20_000))).toBeNull();
  for (const repeated of ["x", "[x]", "{x: x}", "\n  x: x"]) expect(parseYaml(`a: &a ${repeated}\nb: *a`)).toBeNull();
});

test("a download that is too large, stands still or finds the disk full leaves no file", async () => {
  const url = await serve((response) => response.write("12345678"));
  const download = (maxBytes?: number) => downloadToFile(url, inHome("to/a.exe"), { timeoutMs: 3_600_000, maxBytes });
  mkdirSync(inHome("to"));

  await expect(download(7)).rejects.toThrow("too_large");
  symlinkSync("/dev/full", inHome("to/a.exe.part"));
  await expect(download()).rejects.toThrow("ENOSPC");

  vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout"] });
  onTestFinished(() => void vi.useRealTimers());
  const stalled = expect(download()).rejects.toThrow("download stalled");
  await until(() => existsSync(inHome("to/a.exe.part")) && statSync(inHome("to/a.exe.part")).size > 0);
  vi.advanceTimersByTime(5 * 60_000);
  await stalled;
  expect(readdirSync(inHome("to"))).toEqual([]);
});

test("a fresh installer that a virus scanner holds is not thrown away", async () => {
  const url = await serve((response) => response.end("whole"));
  vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout"] });
  onTestFinished(() => void vi.useRealTimers());
  vi.mocked(renameSync).mockImplementation(() => {
    throw Object.assign(new Error("held"), { code: "EBUSY" });
  });
  const downloaded = downloadToFile(url, inHome("to/a.exe"), { timeoutMs: 3_600_000 });
  await until(() => vi.mocked(renameSync).mock.calls.length > 0);
  await vi.advanceTimersByTimeAsync(29_000);
  vi.mocked(renameSync).mockReset();
  await vi.advanceTimersByTimeAsync(500);
  expect(await downloaded).toMatchObject({ size: 5 });
  expect(readdirSync(inHome("to"))).toEqual(["a.exe"]);
});

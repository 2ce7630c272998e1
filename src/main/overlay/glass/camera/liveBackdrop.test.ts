import { type ChildProcess, spawn } from "node:child_process";
import { beforeEach, expect, test, vi } from "vitest";
import { PracticeDesktop } from "../../../../../dev/practice/desktop/PracticeDesktop.ts";
import { testEngine } from "../../../../../dev/practice/engine/testEngine.ts";
import { type EngineWishes, wish } from "../../../../../dev/practice/engine/wishes.ts";
import { PATIENCE_MS } from "../../../../../test/patience.ts";
import { spawnCaptureHelperChild } from "../../../engine/process/captureHelper.ts";
import { useDesktop } from "../../../platform/desktop.ts";
import { emptyDesktop } from "../../../platform/emptyDesktop.ts";
import { jpegLooksBlank } from "../pictures.ts";
import { HelperFrameParser, type LiveFrame } from "./helperProtocol.ts";
import { type LiveBackdropOptions, type LiveBackdropSummary, startLiveBackdrop } from "./liveBackdrop.ts";

const home = testEngine();
beforeEach(() => useDesktop(new PracticeDesktop()));

/** A session with a real helper, until its first picture or its end, and until the helper is gone. */
async function film(camera: EngineWishes["camera"], options: Partial<LiveBackdropOptions> = {}) {
  wish(home, { camera, trouble: "crashes at once" });
  const { promise, resolve } = Promise.withResolvers<LiveBackdropSummary>();
  let child: ChildProcess | undefined;
  let frame: LiveFrame | undefined;
  const session = startLiveBackdrop({
    target: () => (frame ? null : { rect: [0, 0, 2, 2], exclude: [] }),
    deliver(picture) {
      frame = picture;
      return true;
    },
    isBlank: jpegLooksBlank,
    verify: () => "match",
    onEnd: resolve,
    helloTimeoutMs: PATIENCE_MS,
    frameTimeoutMs: PATIENCE_MS,
    filterTimeoutMs: PATIENCE_MS,
    ...options,
    spawn: () => (child = (options.spawn ?? spawnCaptureHelperChild)()),
  });
  expect(session.running).toBe(true);
  const summary = await promise;
  if (child) await vi.waitUntil(() => child?.exitCode !== null || child.signalCode !== null, PATIENCE_MS);
  return { summary, frame, child };
}

function frameOf(header: string, lengths = [header.length, 0]): Buffer {
  return Buffer.concat([Buffer.from("CVC1"), Buffer.from(new Uint32Array(lengths).buffer), Buffer.from(header)]);
}

test("pictures come whole however they are cut, numbered on from one session to the next", async () => {
  const first = await film({ shows: "another screen", trouble: "splits its frames" });
  expect(first.summary).toMatchObject({ sent: 1, verified: 1, ended: "gone", fallback: null });
  expect(first.frame).toMatchObject({ monitor: [0, 0, 1920, 1080], width: 1280, height: 720 });
  const second = await film({ shows: "another screen", trouble: "ignores quit" });
  expect(second.frame?.seq).toBeGreaterThan(Number(first.frame?.seq));
  expect(second.child?.signalCode).toBe("SIGKILL");
});

test.each<[string, EngineWishes["camera"], Partial<LiveBackdropOptions>?]>([
  ["hello-timeout", { trouble: "is silent" }, { helloTimeoutMs: 500 }],
  ["frame-timeout", { trouble: "is slow" }, { frameTimeoutMs: 100 }],
  ["blank-frame", { shows: "nothing" }],
  ["helper-exit", { shows: "another screen", trouble: "dies in a frame" }],
  ["screen-mismatch", { shows: "another screen" }, { verify: () => "mismatch" }],
  ["capture-no-screen", {}],
])("a helper is given up, and ended: %s", async (fallback, camera, options) => {
  expect((await film(camera, options)).summary).toMatchObject({ ended: "fallback", fallback, sent: 0 });
});

const hello = frameOf('{"op":"hello","ok":true,"v":1,"dpi":2}');
test.each<[string, Buffer[]]>([
  ["protocol-bad-magic", [Buffer.from("Traceback (most recent call last)")]],
  ["protocol-oversize", [frameOf("", [65_537, 0])]],
  ["protocol-bad-header", [frameOf("[]")]],
  ["protocol-no-hello", [frameOf('{"op":"pong"}')]],
  ["hello-access-denied", [frameOf('{"op":"hello","ok":false,"error":"Access Denied!"}')]],
  ["protocol-version", [frameOf('{"op":"hello","ok":true,"v":2,"dpi":2}')]],
  ["hello-dpi", [frameOf('{"op":"hello","ok":true,"v":1,"dpi":1}')]],
  ["filter-failed", [hello, frameOf('{"op":"filter","id":9,"ok":true}'), frameOf('{"op":"filter","id":1}')]],
  ["protocol-error", [hello, frameOf('{"op":"error","id":9}')]],
])("one that says what it shouldn't: %s", async (fallback, frames) => {
  const script = `process.stdout.write(Buffer.from("${Buffer.concat(frames).toString("hex")}", "hex")); setTimeout(() => {}, ${PATIENCE_MS})`;
  const { summary } = await film({}, { spawn: () => spawn(process.execPath, ["-e", script]) });
  expect(summary.fallback).toBe(fallback);
});

test("without an engine, or without Windows, none is started", async () => {
  vi.stubEnv("CORVANE_CUA_HOME", "/nowhere");
  expect((await film({})).summary.fallback).toBe("no-runtime");
  useDesktop(emptyDesktop);
  expect((await film({})).summary.fallback).toBe("unsupported-platform");
});

test("frames are the same byte by byte as all at once", () => {
  const bytes = Buffer.concat([hello, frameOf("{}", [2, 3]), Buffer.from("abc"), hello]);
  const parser = new HelperFrameParser();
  const dribbled = [...bytes].flatMap((byte) => parser.push(Buffer.of(byte)));
  expect(dribbled.map(({ payload }) => String(payload))).toEqual(["", "abc", ""]);
  expect(new HelperFrameParser().push(bytes)).toEqual(dribbled);
});

// The real hidden window with its real page, on Chromium's fake microphone.
import { createRequire } from "node:module";
import { app, BrowserWindow, session } from "electron";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import type { WebContents } from "../../../../dev/electron/window/WebContents.ts";
import { until } from "../../../../test/patience.ts";
import { inPage, useOwnWindows } from "../../../../test/support/ownWindows.ts";
import { IPC } from "../../../shared/channels/index.ts";
import { broadcast } from "../../webApp/broadcast.ts";
import { mayRequestMicrophone } from "../../webApp/microphoneWindow.ts";
import { ownPageUrl } from "../../webApp/ownPages.ts";
import { windowOf } from "../../webApp/windows.ts";
import { CAPTURE_PAGE_URL, openCaptureWindow, ROOM_LISTENER_PARTITION } from "./captureWindow.ts";
import { cleanDeviceLabel, toFloat32 } from "./messages.ts";

const { plugMicrophone }: typeof import("../../../../dev/electron/workstation/microphone.ts") = createRequire(
  import.meta.url,
)("../../../../dev/electron/workstation/microphone.ts");

useOwnWindows();

const handlers = { onChunk: vi.fn(), onStarted: vi.fn(), onError: vi.fn() };
const ear = () => windowOf("room-listener");
let host: BrowserWindow;
let close = () => {};

beforeEach(() => {
  for (const handler of Object.values(handlers)) handler.mockClear();
  plugMicrophone(true);
  host = new BrowserWindow();
});
afterEach(() => close());

async function listening(): Promise<void> {
  close = openCaptureWindow(handlers);
  await until(() => handlers.onChunk.mock.calls.length > 1);
}

async function expectFailure(code: string): Promise<void> {
  await until(() => handlers.onError.mock.calls.length);
  expect(handlers.onError.mock.calls).toEqual([[{ code, detail: expect.any(String) }]]);
  expect(ear()).toBeNull();
}

test("it takes the sound as it is, for an aid would level out what tells a near voice from a far one", async () => {
  // The page keeps its stream to itself.
  const source = `const open = AudioContext.prototype.createMediaStreamSource;
    AudioContext.prototype.createMediaStreamSource = function (stream) {
      globalThis.settings = stream.getAudioTracks()[0].getSettings();
      return open.call(this, stream);
    };`;
  app.once("web-contents-created", (_event, contents) => {
    (contents as unknown as WebContents).page.tell("Page.addScriptToEvaluateOnNewDocument", { source });
  });
  await listening();
  const aids = { echoCancellation: false, noiseSuppression: false, autoGainControl: false };
  expect(await inPage("room-listener", "settings")).toMatchObject(aids);
});

test("it hears the silent microphone in tenths of a second, gets no broadcast, and closes without a word", async () => {
  await listening();
  expect(handlers.onStarted).toHaveBeenCalledWith({ sampleRate: 16_000, device: expect.any(String) });
  expect(handlers.onChunk).toHaveBeenLastCalledWith(new Float32Array(1600));

  const send = vi.spyOn(ear()?.webContents as Electron.WebContents, "send");
  broadcast(IPC.EVENT_ROOM_LISTENER_CHECK_CANCELLED, { requestId: "1" });
  expect(send).not.toHaveBeenCalled();

  await inPage(
    "room-listener",
    "roomListener.chunk(Float32Array.of(NaN)); roomListener.chunk(Float32Array.of(0.5, -1))",
  );
  await until(() => handlers.onChunk.mock.calls.some(([samples]) => samples.length === 2));
  const short = handlers.onChunk.mock.calls.filter(([samples]) => samples.length < 1600);
  expect(short).toEqual([[Float32Array.of(0.5, -1)]]);

  close();
  vi.advanceTimersByTime(60_000);
  expect([ear(), handlers.onError.mock.calls]).toEqual([null, []]);
});

test.for([
  ["the microphone is pulled out", "device_lost", () => plugMicrophone(false)],
  ["the page crashes", "load_failed", () => ear()?.webContents.forcefullyCrashRenderer()],
  ["the last other window closes", "no_window", () => host.destroy()],
] as const)("when %s, it says so once and is gone", async ([, code, happen]) => {
  await listening();
  happen();
  await expectFailure(code);
});

test.for([
  ["no microphone", "no_microphone", () => plugMicrophone(false)],
  ["no other window", "no_window", () => host.destroy()],
] as const)("with %s it doesn't start", async ([, code, before]) => {
  before();
  close = openCaptureWindow(handlers);
  await expectFailure(code);
});

test("a page that doesn't report in time is given up", async () => {
  close = openCaptureWindow(handlers);
  vi.advanceTimersByTime(8000);
  await expectFailure("load_failed");
});

test("in its session no other window gets the microphone, even at the capture page's address", async () => {
  await listening();
  close();
  const other = new BrowserWindow({ webPreferences: { partition: ROOM_LISTENER_PARTITION } });
  await other.loadURL(CAPTURE_PAGE_URL);
  const ask = "navigator.mediaDevices.getUserMedia({ audio: true }).then(() => 'open', (error) => error.name)";
  expect(await other.webContents.executeJavaScript(ask)).toBe("NotAllowedError");

  session.fromPartition(ROOM_LISTENER_PARTITION).setPermissionCheckHandler(() => false);
  close = openCaptureWindow(handlers);
  await expectFailure("access_denied");
});

test("only sound is granted, and only at that one address", () => {
  const asked = { ourWindow: true, permission: "media", mediaTypes: ["audio"], url: CAPTURE_PAGE_URL };
  expect(mayRequestMicrophone("roomListener", asked)).toBe(true);
  const others = [
    { mediaTypes: ["audio", "video"] },
    { mediaTypes: [] },
    { permission: "geolocation" },
    { url: ownPageUrl("settings") },
    { url: `${CAPTURE_PAGE_URL}.example` },
  ];
  expect(others.filter((other) => mayRequestMicrophone("roomListener", { ...asked, ...other }))).toEqual([]);
});

test("sound is taken in any form that holds finite samples, and a label is made fit for the log", () => {
  const samples = Float32Array.of(0.25, -0.5);
  const unaligned = Buffer.concat([Buffer.of(0), Buffer.from(samples.buffer)]).subarray(1);
  for (const form of [samples.buffer, unaligned, [0.25, -0.5]]) expect(toFloat32(form)).toEqual(samples);
  const refused = [new Float32Array(0), new Float32Array(16_001), new Uint8Array(6), [1e40], ["1"], "sound", null];
  expect(refused.filter(toFloat32)).toEqual([]);
  expect(cleanDeviceLabel(` Zoé's  "head\nset" ${"x".repeat(90)}`)).toBe(`Zoés headset ${"x".repeat(67)}`);
  expect(cleanDeviceLabel(" \n")).toBeUndefined();
});

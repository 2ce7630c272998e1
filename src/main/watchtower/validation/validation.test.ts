import { mkdirSync, mkdtempSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { beforeEach, expect, test, vi } from "vitest";
import { testOperator } from "../../../../dev/operator/testOperator.ts";
import { buildSettings } from "../../base/buildSettings.ts";
import { userDataPath } from "../../base/files/folders.ts";
import { saveSettings } from "../../base/settings.ts";
import { sealRunStaging } from "../bundles/runBundles.ts";
import { discardStaging, stagingRootDir } from "../journal/staging.ts";
import { mismatchCount, pairStep, uncomparableCount } from "./pairing.ts";
import { captureValidationBundle, mayCaptureValidationBundle } from "./validationCapture.ts";

const opened = testOperator();
const RUN = `run_1_${"a".repeat(54)}`;
const emitBundle = vi.fn();
const hasUploadTarget = vi.fn(() => true);
const capture = () =>
  captureValidationBundle(RUN, { clinicId: "Clinique Roy", hasUploadTarget, emitBundle, nowMs: () => 7 });

beforeEach(() => {
  vi.resetAllMocks();
  vi.stubEnv("LOCALAPPDATA", mkdtempSync(join(tmpdir(), "validation-")));
  mkdirSync(join(stagingRootDir(), RUN), { recursive: true });
  writeFileSync(join(stagingRootDir(), RUN, "1.png"), "a screen");
});

test.each<[string, () => unknown]>([
  ["is still sealing", () => void sealRunStaging(RUN, { onlyIfEvidence: true })],
  ["has sealed", () => sealRunStaging(RUN, { onlyIfEvidence: true })],
  ["has not sealed", () => {}],
])("a run that the driver %s is handed over under its marked name", async (_, driver) => {
  await driver();
  const ids = { commandId: `valreview_${RUN}_7`, runId: `valreview_${RUN.slice(0, 54)}` };
  expect(await capture()).toEqual({ captured: true, ...ids });
  expect(emitBundle.mock.calls).toMatchObject([[{ ...ids, fileName: `Clinique-Roy__${ids.runId}__7.cvwt` }]]);
  expect(opened(Buffer.from(emitBundle.mock.lastCall?.[0].dataB64, "base64"))).toEqual({ "1.png": "a screen" });
});

test.each<[string, () => unknown]>([
  ["diagnostic recordings switched off", () => saveSettings({ watchtower: { diagnosticRecordings: false } })],
  [
    "diagnostic recordings switched off",
    () => {
      saveSettings({ watchtower: { diagnosticRecordings: true } });
      writeFileSync(userDataPath("settings.json"), "{ damaged");
    },
  ],
  ["nobody was signed in", () => hasUploadTarget.mockReturnValue(false)],
  ["could not be sealed", () => Object.assign(buildSettings, { watchtowerPublicKey: "" })],
  ["recorded no screens", () => discardStaging(stagingRootDir())],
  ["could not be handed to the uploader", () => emitBundle.mockRejectedValue(new Error("closed"))],
])("no bundle: %s", async (reason, arrange) => {
  await arrange();
  expect(await capture()).toEqual({ captured: false, reason: expect.stringContaining(reason) });
});

test("no run is reviewed without published terms", () => {
  expect(mayCaptureValidationBundle({ termsVersion: " " })).toMatchObject({ reason: "terms-not-published" });
});

test("fields are compared by what they say, and not at all when the screen was not read", () => {
  const alike = { step: 1, recorded: { name: " Marie  ROY" }, onScreen: { name: "marie\troy" } };
  const differing = { step: "2", recorded: { tooth: "16" }, onScreen: { tooth: "16", Surface: "MO" } };
  const unread = { step: 3, recorded: { tooth: "16" }, onScreen: null };
  expect([differing, unread].flatMap((step) => pairStep(step).rows)).toEqual([
    { field: "Surface", recorded: "", onScreen: "MO", match: false },
    { field: "tooth", recorded: "16", onScreen: "16", match: true },
    { field: "tooth", recorded: "16", onScreen: null, match: null },
  ]);
  expect([mismatchCount([alike, differing, unread]), uncomparableCount([alike, differing, unread])]).toEqual([1, 1]);
});

import * as fs from "node:fs";
import { open } from "node:fs/promises";
import { tmpdir } from "node:os";
import { dirname, join } from "node:path";
import { afterEach, beforeEach, describe, expect, test, vi } from "vitest";
import { makeOperatorKeyPair } from "../../../../dev/operator/keyPair.ts";
import { parseContainer } from "../../../../dev/operator/openBundle.ts";
import { testOperator } from "../../../../dev/operator/testOperator.ts";
import { until } from "../../../../test/patience.ts";
import { buildSettings } from "../../base/buildSettings.ts";
import { beginRunJournal } from "../journal/runJournal.ts";
import { discardStaging, stagingRootDir } from "../journal/staging.ts";
import { bundleFileName, bundlesRootDir, findBundleForRun, namesIn } from "./bundleFiles.ts";
import { buildContainer, sealBundle } from "./format.ts";
import { computeRetentionDeletions } from "./retention.ts";
import { bundleOfRun, sealRunStaging } from "./runBundles.ts";
import { runWatchtowerStartupSweeps, sweepOrphanedStaging } from "./startupSweeps.ts";

vi.mock("node:fs", async (original) => {
  const real = await original<typeof fs>();
  return { ...real, createWriteStream: vi.fn(real.createWriteStream) };
});
vi.mock("../journal/staging.ts", { spy: true });

const opened = testOperator();
const stored = (name: string | null) => opened(fs.readFileSync(join(bundlesRootDir(), name ?? "no bundle")));
const left = () => ({ staging: namesIn(stagingRootDir()), bundles: namesIn(bundlesRootDir()) });
const JOURNAL = { "journal.json": "{}", "stderr.log": "Marie Tremblay\n" };
let said: string;

function write(folder: string, files: Record<string, string>): string {
  fs.mkdirSync(folder, { recursive: true });
  for (const [name, text] of Object.entries(files)) {
    fs.mkdirSync(dirname(join(folder, name)), { recursive: true });
    fs.writeFileSync(join(folder, name), text);
  }
  return folder;
}

const stage = (runId: string, files: Record<string, string>) => write(join(stagingRootDir(), runId), files);

beforeEach(() => {
  vi.stubEnv("LOCALAPPDATA", fs.mkdtempSync(join(tmpdir(), "bundles-")));
  said = "";
  vi.spyOn(process.stderr, "write").mockImplementation((text) => {
    said += text;
    return true;
  });
});
afterEach(() => {
  vi.restoreAllMocks();
  vi.useRealTimers();
});

describe("a sealed bundle", () => {
  const entry = { name: "a", bytes: Buffer.from("xyz") };

  test("has the agreed layout, and is never the same twice", () => {
    expect(buildContainer([entry]).toString("hex")).toBe("01000000" + "61" + "0300000000000000" + "78797a");
    expect([sealBundle([]).length, sealBundle([entry]).length]).toEqual([65, 81]);
    expect(buildSettings.bundleKeyLabel).toMatch(/^[ -~]{21}$/);
    const [one, other] = [sealBundle([entry]), sealBundle([entry])];
    expect(opened(one)).toEqual({ a: "xyz" });
    expect(one.subarray(5, 37)).not.toEqual(other.subarray(5, 37));
    expect(one.subarray(37, 49)).not.toEqual(other.subarray(37, 49));
  });

  test("is refused with any one byte changed, and when it is somebody else's", () => {
    const bundle = sealBundle([entry]);
    for (const [at, byte] of bundle.entries())
      expect(() => opened(Buffer.from(bundle).fill(byte ^ 1, at, at + 1))).toThrow();
    const operatorKey = Buffer.from(makeOperatorKeyPair().publicKey, "base64");
    expect(() => opened(sealBundle([entry], { operatorKey }))).toThrow("sealed to another key");
  });

  test.each([
    [3, "nameLen"],
    [4, "name"],
    [12, "size"],
    [15, "bytes"],
  ])("says where a container of %i bytes breaks off", (length, field) => {
    expect(() => parseContainer(buildContainer([entry]).subarray(0, length))).toThrow(RegExp(`truncated at ${field}$`));
  });

  test("is named so that its run's latest can be found", () => {
    expect(bundleFileName("Dr. Roy__& fils!", "../?", 7)).toBe("Dr.-Roy_--fils__x__7.cvwt");
    const names = [
      "local__run_1__5.cvwt",
      "local__run_1__6.cvwt",
      "local__run_12__9.cvwt",
      "local__run_1__8.cvwt.0.tmp",
    ];
    write(bundlesRootDir(), Object.fromEntries(names.map((name) => [name, ""])));
    expect(findBundleForRun("run_1")).toBe(join(bundlesRootDir(), "local__run_1__6.cvwt"));
  });
});

describe("a run's folder", () => {
  test("is sealed once, in order and without what its links point to, and is then gone", async () => {
    const outside = write(join(stagingRootDir(), "..", "outside"), { "secret.txt": "not the run's" });
    const files = { "Z.txt": "", "screens/é.png": "é".repeat(700_000), "screens.txt": "after the folder" };
    const folder = stage("run_1", files);
    fs.symlinkSync(outside, join(folder, "folder link"));
    fs.symlinkSync(join(outside, "secret.txt"), join(folder, "file link"));

    const [name, again, path] = await Promise.all([
      sealRunStaging("run_1"),
      sealRunStaging("run_1"),
      bundleOfRun("run_1"),
    ]);
    expect(Object.entries(stored(name))).toEqual(Object.entries(files));
    expect(left()).toEqual({ staging: [], bundles: [again] });
    expect([path, await bundleOfRun("run_1")]).toEqual(Array(2).fill(join(bundlesRootDir(), String(name))));
    expect(namesIn(outside)).toEqual(["secret.txt"]);
  });

  test.each([
    ["the journal alone, of a run that went well", JOURNAL, true, 0],
    ["the journal alone, of a run that failed", JOURNAL, false, 1],
    ["evidence, of a run that went well", { ...JOURNAL, "1.png": "" }, true, 1],
    ["nothing", {}, false, 0],
  ])("that holds %s", async (_, files, onlyIfEvidence, bundles) => {
    stage("run_1", files);
    const name = await sealRunStaging("run_1", { onlyIfEvidence });
    expect(left()).toEqual({ staging: [], bundles: Array(bundles).fill(name) });
    expect(name === null).toBe(bundles === 0);
  });

  test("is left alone while its run goes on, and under an id that could name another folder", async () => {
    const { runId, appendStderr } = beginRunJournal({ argv: [] });
    appendStderr("at work\n");
    expect(await bundleOfRun(runId)).toBeNull();
    for (const unsafe of ["", "..", `../staging/${runId}`, "x".repeat(129)])
      expect(await sealRunStaging(unsafe)).toBeNull();
    expect(said).toBe("[watchtower] sealRunStaging refused: unsafe run id\n".repeat(4));
    expect(left()).toEqual({ staging: [runId], bundles: [] });
  });

  test.each([
    ["grows", (path: string) => fs.appendFileSync(path, "more"), { "a.log": "0123456789", "b.log": "next" }],
    ["shrinks", (path: string) => fs.truncateSync(path, 4), { "a.log": "0123", "b.log": "next" }],
    ["vanishes", (path: string) => fs.rmSync(join(dirname(path), "b.log")), { "a.log": "0123456789" }],
  ])("gives a sound bundle though a file %s meanwhile", async (_, change, files) => {
    const path = join(stage("run_1", { "a.log": "0123456789", "b.log": "next" }), "a.log");
    await using file = await open(path);
    // Just after the first file's length was taken.
    vi.spyOn(Object.getPrototypeOf(file), "stat").mockImplementationOnce(async () => {
      const before = fs.statSync(path);
      change(path);
      return before;
    });
    expect(stored(await sealRunStaging("run_1"))).toEqual(files);
    expect(left().bundles).toHaveLength(1);
  });

  test.each([
    ["", "founder key unavailable: the key is still the placeholder"],
    ["not a key!", "public key is not valid base64"],
    ["AAAA", "must be exactly 32 raw bytes, got 3"],
  ])("goes unsealed in a build whose key is %j", async (key, reason) => {
    buildSettings.watchtowerPublicKey = key;
    stage("run_1", JOURNAL);
    expect(await sealRunStaging("run_1")).toBeNull();
    expect(said).toMatch(RegExp(`run run_1 staging discarded \\(seal unavailable: .*${reason}`));
    expect(left()).toEqual({ staging: [], bundles: [] });
  });

  test("leaves nothing on a disk that is full", async () => {
    const writeTo = (await vi.importActual<typeof fs>("node:fs")).createWriteStream;
    vi.mocked(fs.createWriteStream).mockImplementationOnce((draft) => {
      fs.writeFileSync(draft, "half a bundle");
      return writeTo("/dev/full");
    });
    stage("run_1", JOURNAL);
    expect(await sealRunStaging("run_1")).toBeNull();
    expect(said).toContain("ENOSPC");
    expect(left()).toEqual({ staging: [], bundles: [] });
  });

  test("that can't be deleted has its bundle all the same, and gets no second one", async () => {
    stage("run_1", JOURNAL);
    vi.mocked(discardStaging).mockResolvedValueOnce(false);
    const name = await sealRunStaging("run_1");
    expect(left()).toEqual({ staging: ["run_1"], bundles: [name] });
    expect(await sweepOrphanedStaging()).toEqual({ sealed: 0, discarded: 1 });
    expect(left()).toEqual({ staging: [], bundles: [name] });
  });
});

describe("the next start", () => {
  test("seals what a killed program left, and touches nothing of the runs of its own", async () => {
    stage("run_1", JOURNAL);
    stage(".", { "stray.png": "" });
    const running = beginRunJournal({ argv: [] });
    const expire = (name: string) => fs.utimesSync(join(write(bundlesRootDir(), { [name]: "" }), name), 0, 0);
    write(bundlesRootDir(), { "local__run_1__1.cvwt.0123456789abcdef.tmp": "" });
    expire("local__run_0__1.cvwt");
    vi.useFakeTimers({ toFake: ["setInterval"] });

    await runWatchtowerStartupSweeps();
    expect(said).toBe("[watchtower] startup sweep: 1 orphan run(s) sealed, 1 discarded, 1 bundle(s) pruned\n");
    expect(left().staging).toEqual([running.runId]);
    expect(left().bundles.map(stored)).toEqual([JOURNAL]);

    for (const day of [1, 2]) {
      expire(`local__run_${day}__2.cvwt`);
      vi.advanceTimersByTime(86_400_000);
      await until(() => left().bundles.length === 1);
    }
  });

  test.each([
    ["45 small ones", 45, 10, 0, 5],
    ["10 large ones", 10, 200, 0, 3],
    ["3 of which the first is just over 30 days old", 3, 1, 30 * 86_400_000 + 1, 1],
  ])("keeps the latest of %s", (_, count, mib, now, deleted) => {
    const files = Array.from({ length: count }, (_, n) => ({ name: `${n}`, mtimeMs: n, size: mib * 1024 * 1024 }));
    const oldest = files.slice(0, deleted).map(({ name }) => name);
    expect(computeRetentionDeletions(files.toReversed(), undefined, now)).toEqual(oldest);
  });
});

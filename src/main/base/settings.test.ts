import { spawn } from "node:child_process";
import { once } from "node:events";
import { mkdirSync, mkdtempSync, readdirSync, readFileSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, beforeEach, describe, expect, it, vi } from "vitest";

vi.mock("node:fs", { spy: true });

let home: string;
let file: string;
let getSettings: typeof import("./settings.ts").getSettings;
let saveSettings: typeof import("./settings.ts").saveSettings;

beforeEach(async () => {
  vi.resetModules();
  ({ getSettings, saveSettings } = await import("./settings.ts"));
  home = mkdtempSync(join(tmpdir(), "tarnel-settings-"));
  vi.stubEnv("LOCALAPPDATA", home);
  file = join(home, "Corvane Tarnel", "settings.json");
});

afterEach(() => {
  vi.unstubAllEnvs();
});

const store = (text: string) => {
  mkdirSync(join(file, ".."), { recursive: true });
  writeFileSync(file, text);
};

describe("settings", () => {
  it("replace a stored key as a whole and keep the keys they don't know", () => {
    store(JSON.stringify({ fromLaterVersion: 1, directDb: { writesAllowed: false, patientCount: 3 } }));
    saveSettings({ directDb: { writesAllowed: true } });
    expect(getSettings()).toEqual({ fromLaterVersion: 1, directDb: { writesAllowed: true } });
  });

  it("lose one damaged block and no other", () => {
    store(JSON.stringify({ appearance: "blue", launchAtLogin: true }));
    expect(getSettings()).toEqual({ launchAtLogin: true });
  });

  it("keep a clinic's no beside a field of the wrong shape", () => {
    const noes = { watchtower: { telemetry: false }, directDb: { writesAllowed: false } };
    store(
      JSON.stringify({
        watchtower: { ...noes.watchtower, diagnosticRecordings: null },
        directDb: { ...noes.directDb, patientCount: "12" },
      }),
    );
    expect(getSettings()).toEqual(noes);
  });

  it("take a byte order mark for no damage", () => {
    store('\uFEFF{"launchAtLogin": true}');
    expect(getSettings()).toEqual({ launchAtLogin: true });
  });

  it("hold as last read or saved while the file is damaged, and a save over it starts from them", () => {
    store('{"roomListener": {"enabled": false}}');
    getSettings();
    for (const launchAtLogin of [true, false]) {
      store('{"roomListener": {"enabled": false},}');
      expect(getSettings().roomListener).toEqual({ enabled: false });
      saveSettings({ launchAtLogin });
      expect(getSettings()).toEqual({ roomListener: { enabled: false }, launchAtLogin });
      expect(readFileSync(`${file}.damaged`, "utf8")).toBe('{"roomListener": {"enabled": false},}');
    }
  });

  it("stay off where nobody knows what a damaged file forbade, but for what a save switches on", () => {
    store("");
    saveSettings({ watchtower: { telemetry: true } });
    expect(getSettings()).toEqual({
      roomListener: { enabled: false },
      watchtower: { telemetry: true, diagnosticRecordings: false },
      micGuard: { enabled: false },
      directDb: { writesAllowed: false },
      fleetSync: { shareSkills: false },
    });
  });

  it("are the defaults where there is no file", () => {
    expect(getSettings()).toEqual({});
    expect(saveSettings({ launchAtLogin: true })).toEqual({ launchAtLogin: true });
  });

  it("refuse to be saved over a file that couldn't be read for a moment", () => {
    store(JSON.stringify({ launchAtLogin: true }));
    vi.mocked(readFileSync).mockImplementationOnce(() => {
      throw Object.assign(new Error("busy"), { code: "EBUSY" });
    });
    expect(() => saveSettings({ appTarget: "staging" })).toThrow("busy");
    expect(getSettings()).toEqual({ launchAtLogin: true });
  });

  it("survive a kill in the middle of a save", async () => {
    saveSettings({ launchAtLogin: true });
    const saving = `
      const { saveSettings } = await import(${JSON.stringify(new URL("settings.ts", import.meta.url).href)});
      console.log("saving");
      for (let n = 0; ; n += 1) saveSettings({ filler: String(n).repeat(100_000) });`;
    for (let round = 0; round < 3; round += 1) {
      const saver = spawn(process.execPath, ["--input-type=module", "-e", saving], {
        stdio: ["ignore", "pipe", "inherit"],
      });
      await once(saver.stdout, "data");
      await new Promise((resolve) => setTimeout(resolve, 10 * round));
      saver.kill("SIGKILL");
      await once(saver, "exit");
      expect(getSettings().launchAtLogin).toBe(true);
    }
    expect(readdirSync(join(file, "..")).filter((name) => name.endsWith(".damaged"))).toEqual([]);
  });
});

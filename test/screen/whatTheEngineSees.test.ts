/*
 * Compares pictures to prove two things: the engine never sees our windows, and the person sees
 * behind the overlay's glass just what the engine sees. The practice desktop can capture the
 * screen with our windows left out, and that capture is the measure for the engine's looks, the
 * overlay's backdrops and the helper's live frames. Runs are held at a named step, examined, then
 * let go or stopped. As the frames show patients, the tests also check that none stay on disk
 * after a run, a quit or the start after a kill.
 */
import { mkdirSync, mkdtempSync, readdirSync, readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import type { Page } from "playwright-core";
import { afterAll, beforeAll, describe, expect, test } from "vitest";
import { setEngineVersion } from "../../dev/practice/engine/home.ts";
import { type EngineWishes, letGo, wish } from "../../dev/practice/engine/wishes.ts";
import { crash, type Program, startProgram } from "../program.ts";
import { pressLast } from "../support/onScreen.ts";

/**
 * Pictures for a person to look at. No test compares them.
 */
const pictures = join(import.meta.dirname, "../../build/pictures");
/** The stand-in's handles count from 1. */
const OUR_WINDOWS = Array.from({ length: 100 }, (_, index) => index + 1);

const engineOf = (program: Program) => program.webApp.engineHome;
const runFiles = (program: Program) =>
  readdirSync(join(program.home, "temp", "corvane-od-charts"), { recursive: true });
const has = (overlay: Page, marks: string) => overlay.waitForSelector(`:root${marks}`, { state: "attached" });
/** The picture that lies under a piece's glass. */
const under = (overlay: Page, glass: string) =>
  overlay.locator(`#${glass}`).evaluate(({ style }) => style.getPropertyValue("--backdrop"));

/** Answers the overlay's page once it is on screen. */
async function readPatients(program: Program, wishes: EngineWishes): Promise<Page> {
  // Forgets earlier output, so that a wait for a log line can't be met by the run before.
  program.output = "";
  // The defaults come first and give way to the caller's wishes: a patientsFirst of 2 replaces the
  // 1.
  wish(engineOf(program), { paceMs: 50, patientsFirst: 1, ...wishes });
  const page = await program.page("main");
  // Patients kept from an earlier run must not answer this reading, as it needs a working engine.
  await page.evaluate(() => window.corvaneTarnel.clearAllAdapterCaches());
  await page.getByLabel("Practice software").selectOption("open-dental-cua");
  await page.getByRole("button", { name: "Read today's patients" }).click();
  await program.until("the overlay on screen", async () => (await program.window("overlay")).visible);
  return program.page("overlay");
}

async function nothingIsLeft(program: Program): Promise<void> {
  // The one window left is the main one. The helper, the run's files and the hidden system cursor
  // are checked too, because the next test in the same program builds on a clean desk.
  await program.until("the overlay to close", async () => (await program.desk()).windows.length === 1);
  await program.until("the helper to end", async () => !program.leftRunning().join().includes("corvane_cua"));
  expect(runFiles(program)).toEqual([]);
  expect(await (await program.desktop()).systemCursorShown()).toBe(true);
}

/** Waits until the notch and the tab stand on the very picture that the engine gets of the screen now. */
async function showsWhatTheEngineSees(program: Program, overlay: Page): Promise<void> {
  const seen = (await program.capture({ without: OUR_WINDOWS })).toString("base64");
  for (const glass of ["notch-glass", "tab-glass"]) {
    // The backdrop carries its picture as base64 inside a CSS value, so finding the capture's
    // base64 in it means the same picture byte for byte.
    await program.until(`the engine's frame in ${glass}`, async () => (await under(overlay, glass)).includes(seen));
  }
}

const stopRun = (overlay: Page) => overlay.evaluate(() => window.corvaneTarnel.cancelAutomation());

function keep(name: string, picture: Buffer): void {
  mkdirSync(pictures, { recursive: true });
  writeFileSync(join(pictures, name), picture);
}

describe("no picture of the engine holds a pixel of ours", () => {
  let program: Program;
  let schedule: Buffer;
  beforeAll(async () => {
    program = await startProgram();
    await program.page("main");
    // The reference for all cases, taken before any run has put something on the screen.
    schedule = await program.capture({ without: OUR_WINDOWS });
  });
  afterAll(() => program.stop());

  // Two looks of the overlay, two ages of the engine and two support settings give 2 × 2 × 2 = 8
  // cases.
  const cases = ["agent", "card"].flatMap((agentOverlay) =>
    [false, true].flatMap((old) => [false, true].map((supportSees) => ({ agentOverlay, old, supportSees }))),
  );
  test.each(cases)("%j", async ({ agentOverlay, old, supportSees }) => {
    const appearance = { agentOverlay, remoteSupportShowsAgentCard: supportSees };
    await (await program.page("main")).evaluate((patch) => window.corvaneTarnel.saveSettings(patch), { appearance });
    setEngineVersion(engineOf(program), old ? "0.3.41" : "0.3.42");
    // A new folder for each case, so that a look from an earlier one can't pass for this one's.
    const looks = mkdtempSync(join(program.home, "looks-"));
    await readPatients(program, { old, keepsLooksIn: looks, holdsAt: "Open the schedule" });
    await program.said(/\[practice\] holding/);
    await program.until("the pointer", async () => (await program.window("pointer")).visible);

    // Between two looks of an engine that announces them, support may see us.
    const seen = supportSees && !old;
    expect((await program.window("overlay")).hiddenFromCapture).toBe(!seen);
    if (seen) expect((await program.capture()).equals(schedule)).toBe(false);
    letGo(engineOf(program));
    await nothingIsLeft(program);
    // Both looks must equal the reference byte for byte, whether or not support could see the
    // overlay between them.
    for (const look of [1, 2]) expect(readFileSync(join(looks, `backdrop-${look}.jpg`)).equals(schedule)).toBe(true);
  });
});

test("the person sees what the engine sees, through a failure and another try", async () => {
  // Our windows are then left out only where somebody asks for that.
  await using program = await startProgram({ settings: { appearance: { remoteSupportShowsAgentCard: true } } });
  const overlay = await readPatients(program, { patientsFirst: 2, holdsAt: "Open the schedule" });
  // Only now: frames that come while the page still loads are not kept for it.
  wish(engineOf(program), { holdsAt: "Read Owen" });
  await program.said(/lanes=open reason=agent-chrome phase=\w+ glass=frost frames=on.*holding before "Read Owen/s);
  await has(overlay, '[data-glass="frost"][data-notchbd="ready"][data-tabbd="ready"]');
  // The agent's own pointer stands in for the system's, which is hidden meanwhile.
  await program.until("the agent's pointer", async () => !(await (await program.desktop()).systemCursorShown()));
  await program.order({ gpu: true });
  await showsWhatTheEngineSees(program, overlay);
  await program.said(/\[hud\] glass top=frame bottom=frame/);
  keep("glass-1-desk.png", await program.picture("screen"));
  keep("glass-1-engine.jpg", await program.capture({ without: OUR_WINDOWS }));

  // The handle keeps the list alive in the page, where it goes on growing. jsonValue further down
  // reads what has come by then.
  const filmed = await overlay.evaluateHandle(() => {
    const pictures: string[] = [];
    window.corvaneTarnel.onAutomationBackdrop((sent) => "dataUrl" in sent && pictures.push(sent.dataUrl));
    return pictures;
  });
  await stopRun(overlay);
  // Once the run has ended, the engine sends no more looks. The pane then stands on the helper's
  // live frames, which arrive as blob: addresses.
  await program.until("the helper's frames", async () => (await under(overlay, "hud-rings")).includes("blob:"));
  // Asked for at the helper's size: a screen of 1920 by 1080 becomes 1280 by 720. The last frame
  // sent must hold this very picture.
  const withoutUs = (await program.capture({ longestSide: 1280, without: OUR_WINDOWS })).toString("base64");
  expect((await filmed.jsonValue()).at(-1)).toContain(withoutUs);
  keep("glass-2-failure.png", await program.picture("screen"));

  // Another run counts its frames from the start, and its helper dies.
  wish(engineOf(program), {
    holdsAt: "Read Amélie",
    paceMs: 50,
    camera: { trouble: "dies in a frame" },
  });
  await overlay.getByRole("button", { name: "Try Again" }).click();
  // At least one frame was sent and none was of the wrong screen, although the new run numbers its
  // frames from the start again.
  await program.said(/live-backdrop frames=\d+ sent=[1-9].* mismatch=0 .* ended=(state|run)/);
  await program.said(/holding before "Read Amélie/);
  await showsWhatTheEngineSees(program, overlay);
  await stopRun(overlay);
  await program.said(/live-backdrop .* fallback=helper-exit/);
  // With the helper dead, the pane falls back from live frames to a still picture, which comes as
  // a data: address.
  await program.until("a still", async () => (await under(overlay, "hud-rings")).includes("data:image/jpeg"));
  await pressLast(overlay, "Dismiss");
  await nothingIsLeft(program);
});

test("on a second display of another scale, a helper that films another screen loses the glass", async () => {
  await using program = await startProgram();
  // Its place is given in scaled units. At 1.5 that is x 1920 × 1.5 = 2880 and a size of 1920 by
  // 1080 in real pixels, which the window below gets and the log must name.
  const second = { x: 1920, y: 0, width: 1280, height: 720 };
  await program.order({
    displays: [{ bounds: { x: 0, y: 0, width: 1920, height: 1080 } }, { bounds: second, scaleFactor: 1.5 }],
    move: { x: 2500, y: 300 },
  });
  const desktop = await program.desktop();
  const pms = (await desktop.enumVisibleTitledWindows()).find(({ exe }) => exe === "opendental.exe");
  await desktop.changeWindow(pms?.hwnd ?? "", { rect: { x: 2880, y: 0, width: 1920, height: 1080 } });
  const overlay = await readPatients(program, { holdsAt: "Open the schedule" });
  wish(engineOf(program), { holdsAt: "Read Amélie", camera: { shows: "another screen" } });
  await program.said(
    /glass top=frame bottom=frame hud=off frame=0,0,1280x720 .* scale=1.50 frame-phys=2880,0,1920x1080/,
  );

  // A window that takes a crashed one's place is shielded, and gets the helper.
  await crash(overlay);
  await program.until("the next overlay", async () => (await program.window("overlay-2")).visible);
  expect(await program.window("overlay-2")).toMatchObject({ bounds: second, hiddenFromCapture: true });
  const next = await program.page("overlay-2");
  await stopRun(next);
  // One or two frames of the wrong screen are enough for the helper to be given up.
  await program.said(/live-backdrop .* mismatch=[12] .* fallback=screen-mismatch/);
  await pressLast(next, "Dismiss");
  await nothingIsLeft(program);
});

test("frames show patients: they go with a quit, and after a hard kill with the next start", async () => {
  const holding = async (program: Program) => {
    await readPatients(program, { holdsAt: "Read Amélie" });
    await program.said(/\[practice\] holding/);
    // A frame must be on disk at this point, or the empty folders below would prove nothing.
    expect(runFiles(program).join()).toMatch(/backdrop-1\.jpg/);
  };
  await using killed = await startProgram();
  await holding(killed);
  await killed.kill();
  await killed.stop();

  await using next = await startProgram({ home: killed.home });
  await next.page("main");
  // There is no waiting here: the old frames must be gone by the time the main page is up.
  expect(runFiles(next)).toEqual([]);
  await holding(next);
  expect(await next.quit()).toBe(0);
  expect([runFiles(next), next.leftRunning()]).toEqual([[], []]);
});

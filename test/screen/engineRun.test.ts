/*
 * Checks that the engine, a process of its own, obeys the program's life and the person's hands.
 * Each test brings a reading of the day's patients to a fixed halfway point and then quits, kills
 * or disturbs it. The results are read from the process list, the run folder under the program's
 * home and the log.
 */
import { readdirSync } from "node:fs";
import { join } from "node:path";
import { expect, test } from "vitest";
import { wish } from "../../dev/practice/engine/wishes.ts";
import { type Program, startProgram } from "../program.ts";

/** The web app asks for the day's patients, and the engine reads them from the screen as far as the second. */
async function startReading(program: Program): Promise<void> {
  const desktop = await program.desktop();
  await desktop.openWindow({ title: "Open Dental {Admin}", exe: "OpenDental.exe" });
  wish(program.webApp.engineHome, { paceMs: 5, holdsAt: "Read Owen" });
  const page = await program.page("main");
  await page.evaluate(() => {
    // The promise isn't returned, so evaluate comes back while the reading still runs. The catch
    // is needed because the tests cut the run off, which would leave an unhandled rejection.
    void Reflect.get(window, "corvaneTarnel")
      .listPatients("open-dental-cua")
      .catch(() => {});
  });
  await program.said(/\[practice\] holding/);
}

const runFiles = (program: Program) => readdirSync(join(program.home, "temp", "corvane-od-charts"));

test("nothing of a run outlives the program, nor begins what waited for it", async () => {
  await using program = await startProgram();
  await startReading(program);
  const page = await program.page("main");
  await page.evaluate(() => {
    void Reflect.get(window, "corvaneTarnel")
      .bookAppointment({ adapterId: "open-dental-cua", patientId: "101", patientName: "", time: "14:00" })
      .catch(() => {});
  });
  // One engine, and it is the reading's: the booking is waiting behind it. The quit must not let
  // it begin.
  expect(program.engines()).toEqual([expect.stringContaining("import-todays-charts --pms opendental")]);
  expect(await program.quit()).toBe(0);
  expect(program.leftRunning()).toEqual([]);
});

test("a killed program leaves no engine, and no patients once it starts again", async () => {
  await using killed = await startProgram();
  await startReading(killed);
  // The run's file must exist before the kill, or the empty folder at the end would prove nothing.
  expect(runFiles(killed)).toContainEqual(expect.stringMatching(/\.jsonl$/));
  await killed.kill();
  await killed.until("the engine's end", async () => killed.engines().length === 0);

  // The same home means the same run folder, which the new start has to empty.
  await using program = await startProgram({ home: killed.home });
  await program.until("an empty folder", async () => runFiles(program).length === 0);
});

test("the engine rests while a person moves the mouse", async () => {
  await using program = await startProgram();
  await startReading(program);
  const isHeld = () => runFiles(program).some((name) => name.startsWith("corvane_pause_"));
  // The newest of the two words in the log, or undefined before the first one.
  const lastWord = () => program.output.match(/(?<=\[agentic\] )(paused|resumed)/g)?.at(-1);
  const desktop = await program.desktop();
  let x = 0;
  // Each look moves the mouse another 20 pixels, to 20, 40, 60 and so on, until the pause file and
  // the log agree. After that nobody moves, and the pause must end by itself.
  await program.until("the pause", async () => {
    x += 20;
    await desktop.personActs({ kind: "move", x, y: 300 });
    return isHeld() && lastWord() === "paused";
  });
  await program.until("the end of the pause", async () => !isHeld() && lastWord() === "resumed");
});

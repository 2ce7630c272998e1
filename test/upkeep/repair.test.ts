import { existsSync, mkdirSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { expect, test } from "vitest";
import { INSTALLED, installs, startAt, stateFile } from "../support/installedProgram.ts";
import { keepScreenPicture } from "../support/pictures.ts";

test.concurrent("a deleted engine is found by two probes and reinstalled; the next process judges that and answers", async () => {
  await using program = await startAt(2, { holding: ["runtime check", "repair notice"] });
  program.updates.program.damageRuntime();
  await program.order({ idleSeconds: 120 });
  const desktop = await program.desktop();
  const resources = join(program.home, "Programs/Corvane Tarnel/resources");
  await desktop.startProcess({ exe: "ffmpeg.exe", path: join(resources, "cua-runtime/tools/ffmpeg.exe") });
  await program.release("runtime check");
  await program.said(/FAILED the import probe \(fail, then fail\)/);
  await program.said(new RegExp(`installer Tarnel-Setup-${INSTALLED}.exe verified`));
  const overlay = await program.page("overlay");
  await overlay.getByText("Corvane is repairing its installation.").first().waitFor();
  await keepScreenPicture(program, "repair-notice", overlay);
  await program.release("repair notice");

  await using next = await program.next("installer");
  expect(program.output).toMatch(/killing 1 process\(es\) under cua-runtime\n[\s\S]*installer spawned/);
  expect(installs(program)).toEqual([`${INSTALLED} --updated /S --force-run`]);
  const latch = stateFile(next, "runtime-repair.json") as object;
  expect(latch).toMatchObject({ attempts: 1, awaitingVerdict: true });
  // As if the maker had asked for this repair.
  const commanded = JSON.stringify({ ...latch, pendingCommandId: "command-7" });
  writeFileSync(join(next.userData, "app-update/runtime-repair.json"), commanded);
  await next.release("runtime check");
  await next.said(new RegExp(`relaunched after the repair install[^]*repair of ${INSTALLED} worked`));
  await (await next.page("main")).getByText("Command command-7 done: repaired").first().waitFor();
  expect(stateFile(next, "runtime-repair.json")).toMatchObject({ attempts: 0, successes: 1, awaitingVerdict: false });
});

test.concurrent("a run that misses the engine starts a repair, and one that doesn't help isn't repeated", async () => {
  await using program = await startAt(2, { holding: ["runtime check"] });
  await program.order({ idleSeconds: 120 });
  // The check after the start clears this folder away when it has its verdict.
  const leftover = join(program.userData, "app-update/repair-download");
  mkdirSync(leftover);
  await program.release("runtime check");
  await program.until("the launch probe", async () => !existsSync(leftover));
  program.updates.program.publish({ version: INSTALLED, installer: "brings no engine" });
  program.updates.program.damageRuntime();
  const page = await program.page("main");
  await page.evaluate(() => void window.corvaneTarnel.listPatients("open-dental-cua").catch(() => {}));
  await program.said(/import error confirmed by the vendored probe[\s\S]*installer spawned/);
  await program.kill();

  await using next = await program.next("installer");
  await next.order({ idleSeconds: 120 });
  await next.release("runtime check");
  await next.said(/did NOT fix the runtime[\s\S]*repair: declined: latch_gave_up/);
  expect(installs(next)).toHaveLength(1);
});

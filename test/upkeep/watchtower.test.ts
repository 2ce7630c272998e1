import { readFileSync } from "node:fs";
import { join } from "node:path";
import { expect, test } from "vitest";
import { type Program, startProgram } from "../program.ts";

const mainLog = (program: Program) => readFileSync(join(program.userData, "logs", "main.log"), "utf8");

const incidents = (program: Program): string[] => {
  const index = readFileSync(join(program.userData, "watchtower", "journal-index.jsonl"), "utf8");
  const rows = index
    .trimEnd()
    .split("\n")
    .map((line) => JSON.parse(line));
  return rows.filter((row) => row.kind === "incident").map((row) => row.errorCode);
};

test("a program that was killed is reported by the next start, and by no later one", async () => {
  await using killed = await startProgram();
  await killed.page("main");
  await killed.kill();

  await using next = await startProgram({ home: killed.home });
  await (await next.page("main")).getByText("Incident: tarnel_unclean_exit").waitFor();
  expect(await next.quit()).toBe(0);

  await using later = await startProgram({ home: killed.home });
  await later.said(/previous=clean/);
  expect(mainLog(later).match(/previous=\w+/g)).toEqual(["previous=clean", "previous=unclean", "previous=clean"]);
  expect(incidents(later)).toEqual(["tarnel_unclean_exit"]);
});

test("an error that nobody caught is told to the web app, and the patient it names to nobody", async () => {
  const fault = `process.once("SIGUSR2", () => { throw new Error('no chart for "Marie Tremblay"'); });`;
  const NODE_OPTIONS = `--import=data:text/javascript,${encodeURIComponent(fault)}`;
  await using program = await startProgram({ env: { NODE_OPTIONS } });
  const page = await program.page("main");
  await page.getByText("Inside Tarnel").waitFor();

  process.kill(program.pid, "SIGUSR2");
  await page.getByText("Incident: crash_main").waitFor();
  await program.said(/Marie Tremblay/);
  expect(mainLog(program)).toContain('[watchtower] uncaughtException: Error: no chart for "…"\n');
  expect(mainLog(program)).not.toContain("Marie");
  expect(await program.quit()).toBe(0);
});

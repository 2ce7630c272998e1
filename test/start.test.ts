import { expect, test } from "vitest";
import { startProgram } from "./program.ts";

test("the web app finds the program", async () => {
  await using program = await startProgram();
  const page = await program.page("main");
  await page.getByText("Inside Tarnel").waitFor();
  expect(await program.quit()).toBe(0);
  expect(program.leftRunning()).toEqual([]);
});

/*
 * Times the same small request through the program's page API and through a bare program's, and
 * limits the ratio of the two. The two sides take turns, so a slow spell of the machine falls on
 * both.
 */
import { join } from "node:path";
import type { Page } from "playwright-core";
import { test } from "vitest";
import { startProgram } from "../program.ts";
import { atMostTimes, inTurns } from "./limits.ts";

declare global {
  interface Window {
    bare: { call(payload: unknown): Promise<null> };
  }
}

/** The time of one call, measured in the page over some hundred of them. */
const callTime = (page: Page, ours: boolean) =>
  page.evaluate(async (ours) => {
    // Chosen before the clock starts, so the choice is not timed.
    const call = ours
      ? () => window.corvaneTarnel.getSyncManifest("clipboard")
      : () => window.bare.call({ adapterId: "clipboard" });
    const start = performance.now();
    // One call after the other: 60 ms for all 300 makes 0.2 ms for one.
    for (let n = 0; n < 300; n += 1) await call();
    return (performance.now() - start) / 300;
  }, ours);

test("a request through page API, schema and handler costs at most 1.3 times a bare call", async () => {
  await using program = await startProgram();
  await using bare = await startProgram({ folder: join(import.meta.dirname, "../bare") });
  const [ourPage, barePage] = [await program.page("main"), await bare.page("main")];
  await ourPage.getByText("Inside Tarnel").waitFor();
  const times = await inTurns(
    15,
    () => callTime(ourPage, true),
    () => callTime(barePage, false),
  );
  atMostTimes("request / bare call", times, "ms", 1.3);
}, 60_000);

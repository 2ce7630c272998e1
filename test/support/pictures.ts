import { mkdirSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import type { Page } from "playwright-core";
import type { Program } from "../program.ts";

const pictures = join(import.meta.dirname, "../../build/pictures");

/** Keeps what the person sees once the page that has just changed has come to rest. */
export async function keepScreenPicture(program: Program, name: string, page: Page): Promise<void> {
  await page.evaluate(() => {
    // A spinner or a countdown goes on for longer.
    const moving = document.getAnimations().filter(({ effect }) => Number(effect?.getComputedTiming().endTime) < 3000);
    return Promise.allSettled(moving.map(({ finished }) => finished));
  });
  mkdirSync(pictures, { recursive: true });
  writeFileSync(join(pictures, `${name}.png`), await program.picture("screen"));
}

import { existsSync } from "node:fs";
import { join } from "node:path";
import { expect, test } from "vitest";
import { LIMITS, TIMERS } from "./timers.ts";

test("every file whose timers are held is there: one that has moved would be raced again, unnoticed", () => {
  const files = Object.values({ ...TIMERS, ...LIMITS }).flat();
  expect(files.filter((file) => !existsSync(join(import.meta.dirname, "../../src/main", file)))).toEqual([]);
});

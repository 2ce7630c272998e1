import { availableParallelism } from "node:os";
import { defineConfig } from "vitest/config";
import { PATIENCE_MS } from "./test/patience.ts";

export default defineConfig({
  test: {
    include: ["src/**/*.test.ts", "dev/**/*.test.ts", "test/**/*.test.ts"],
    execArgv: ["--import", import.meta.resolve("./dev/electron/register.ts")],
    globalSetup: ["test/temporaryFiles.ts", "dev/practice/database/sharedServer.ts", "test/sharedBuild.ts"],
    setupFiles: ["test/quietLog.ts", "test/noOutsideWorld.ts"],
    // Tests of the whole program wait more than they work.
    maxWorkers: availableParallelism() + 1,
    testTimeout: 8 * PATIENCE_MS,
    hookTimeout: 3 * PATIENCE_MS,
    expect: { poll: { timeout: PATIENCE_MS } },
  },
});

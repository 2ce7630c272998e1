import { availableParallelism } from "node:os";
import { join } from "node:path";
import { defineConfig } from "vitest/config";
import { zoneAtHour } from "./dev/electron/desk/clock.ts";
import { PATIENCE_MS } from "./test/patience.ts";

// Tests start some thousand processes. None goes outside, so none need read more certificates, or compile the same twice.
delete process.env.NODE_EXTRA_CA_CERTS;
process.env.NODE_COMPILE_CACHE ??= join(import.meta.dirname, "node_modules/.cache/node");

// Every run begins in the morning: "today" must not end in the middle of a test.
process.env.TZ = zoneAtHour(9);

export default defineConfig({
  test: {
    include: ["src/**/*.test.ts", "dev/**/*.test.ts", "test/**/*.test.ts"],
    execArgv: ["--import", import.meta.resolve("./dev/electron/register.ts")],
    globalSetup: ["test/setup/temporaryFiles.ts", "dev/practice/database/sharedServer.ts", "test/setup/sharedBuild.ts"],
    setupFiles: ["test/setup/quietLog.ts", "test/setup/noOutsideWorld.ts"],
    // A test of the whole program keeps more than one core busy with its browser.
    maxWorkers: Math.max(2, Math.round(availableParallelism() * 0.75)),
    testTimeout: 8 * PATIENCE_MS,
    hookTimeout: 3 * PATIENCE_MS,
    expect: { poll: { timeout: PATIENCE_MS } },
  },
});

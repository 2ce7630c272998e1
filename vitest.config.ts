import { defineConfig } from "vitest/config";

export default defineConfig({
  test: {
    include: ["src/**/*.test.ts", "dev/**/*.test.ts", "test/**/*.test.ts"],
    execArgv: ["--import", import.meta.resolve("./dev/electron/register.ts")],
    globalSetup: ["test/temporaryFiles.ts", "dev/practice/database/sharedServer.ts", "test/sharedBuild.ts"],
    testTimeout: 60_000,
    hookTimeout: 60_000,
  },
});

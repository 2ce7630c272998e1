import { afterEach, expect, it, vi } from "vitest";

afterEach(() => {
  vi.unstubAllEnvs();
  vi.unstubAllGlobals();
});

it.each([
  ["an unpackaged build takes values from its environment", false, "http://localhost:1"],
  ["a packaged build keeps those that it was built with", true, "https://built.example"],
])("%s", async (_, isPackaged, textMessageOrigin) => {
  vi.resetModules();
  vi.doMock("electron", () => ({ app: { isPackaged } }));
  vi.stubGlobal("BUILT_WITH", { textMessageOrigin: "https://built.example" });
  vi.stubEnv("TARNEL_BUILD_SETTINGS", JSON.stringify({ textMessageOrigin: "http://localhost:1" }));
  expect((await import("./buildSettings.ts")).buildSettings).toMatchObject({ textMessageOrigin });
});

import { describe, expect, it, vi } from "vitest";
import type { PMSAdapter } from "../../shared/records/adapter.ts";
import { ClipboardAdapter } from "./ClipboardAdapter.ts";
import { AdapterRegistry, adapterRegistry } from "./registry.ts";

vi.mock("electron", () => ({}));

describe("the registry", () => {
  it("begins with what needs no screen, and ends with the catalogue", () => {
    expect(adapterRegistry.listDescriptors().map(({ id }) => id)).toEqual([
      ...["clipboard", "open-dental", "open-dental-cua", "dentrix-cua", "eaglesoft"],
      ...["medesync-cua", "cleardent", "tracker", "maxident", "abeldent"],
    ]);
    expect(() => adapterRegistry.get("dentrix")).toThrow("Unknown adapter id: dentrix");
  });

  it("knows who works the practice software's windows", () => {
    const adapter = (id: string, canDetect: boolean, needsCredentials: boolean, more = {}): PMSAdapter => {
      const clipboard = new ClipboardAdapter();
      const { capabilities } = clipboard.descriptor;
      const descriptor = {
        ...clipboard.descriptor,
        id,
        capabilities: { ...capabilities, canDetect, needsCredentials },
      };
      return Object.assign(Object.create(clipboard), { descriptor, ...more });
    };
    const registry = new AdapterRegistry();
    registry.register(adapter("database", true, true));
    registry.register(adapter("screen", true, false));
    registry.register(adapter("paste", false, false));
    registry.register(adapter("tasks", false, false, { runCuaPopularTask: async () => {} }));
    expect(registry.listCuaDriveableAdapterIds()).toEqual(["screen", "tasks"]);
  });
});

it("the clipboard can't take a note", async () => {
  await expect(new ClipboardAdapter().pushNote()).rejects.toThrow("clipboard.pushNote is not implemented yet");
});

import { readFileSync } from "node:fs";
import { expect, it } from "vitest";
import { SettingsSchema } from "../../shared/settings.ts";

it("every switch saves into a setting that the program knows", () => {
  const page = readFileSync(new URL("settings.html", import.meta.url), "utf8");
  const saved = [...page.matchAll(/data-setting="([^"]+)"/g)].map(([, setting = ""]) => setting);
  expect(saved).toContain("roomListener.enabled");
  // A setting that it knows holds no list; any other is kept as it comes.
  const unknown = saved.filter((setting) => {
    const wrong = setting.split(".").reduceRight<unknown>((value, key) => ({ [key]: value }), []);
    return JSON.stringify(SettingsSchema.parse(wrong)).includes("[]");
  });
  expect(unknown).toEqual([]);
});

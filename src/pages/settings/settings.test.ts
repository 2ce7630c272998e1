import { readFileSync } from "node:fs";
import { expect, it } from "vitest";
import { openOverlay, startBrowser } from "../../../dev/gallery/openOverlay.ts";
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

it("fills in the saved login once its server has shown to be gone, but not over another", async () => {
  await using browser = await startBrowser();
  const { page } = await openOverlay(browser, {}, "settings");
  await page.addInitScript(() => {
    const config = { host: "saved", port: 3306, database: "opendental", user: "root" };
    const status = new Promise((answer) => {
      addEventListener("server-is-gone", () => answer({ credsSaved: true, healthy: false, config }));
    });
    window.overlayTest.answers.set("getDirectDbStatus", status);
  });
  const field = (name: string) => page.getByRole("textbox", { name });
  for (const [typedIn, host] of [
    ["Password", "saved"],
    ["Server", "typed"],
    ["User", ""],
  ] as const) {
    await page.reload();
    await field(typedIn).fill("typed");
    await page.evaluate(() => dispatchEvent(new Event("server-is-gone")));
    await page.getByText("press Save").waitFor();
    expect([await field(typedIn).inputValue(), await field("Server").inputValue()]).toEqual(["typed", host]);
  }
});

import { byId } from "../../../../../../src/pages/shared/page.ts";
import type { Area } from "../../Area.ts";
import { say, tarnel } from "../../parts.ts";

/** Which engine runs, and whether a newer one is known. */
export function engineVersion(area: Area): void {
  area.section(`<h2>The engine</h2><p id="engine-version" role="status"></p>`);
  area.whenOpened(async () => {
    const { running, source, latest, updateAvailable, heldBackReason } = await tarnel.getCuaVersion();
    const from = source === "ota" ? "came over the air" : "came with Tarnel";
    const newer = updateAvailable ? ` Version ${latest} ${heldBackReason ?? "is on its way"}.` : "";
    say(byId("engine-version"), running ? `Version ${running}, which ${from}.${newer}` : "Its version is unknown.");
  });
}

import { byId } from "../../../../../../src/pages/shared/page.ts";
import type { Area } from "../../Area.ts";
import { askPractice, onPress, say } from "../../parts.ts";

/** Which web app this page is, and its word on whether it may be reloaded. */
export function deployment(area: Area): void {
  area.section(`
    <div class="bar">
      <h2>The web app</h2>
      <button id="deploy" type="button">Deploy a new web app</button>
    </div>
    <p id="own-deployment"></p>
    <label class="switch"><input id="unsaved" type="checkbox" role="switch" autocomplete="off" /> I have unsaved work</label>
    <p id="deployed" role="status"></p>`);

  const deploymentId = byId<HTMLMetaElement>("deployment").content;
  say(byId("own-deployment"), `This page is ${deploymentId}, loaded at ${new Date().toLocaleTimeString()}.`);
  onPress(byId("deploy"), byId("deployed"), async () => {
    const live = await askPractice<string>("/practice/deployment", {});
    say(byId("deployed"), `Now ${live} is live. An installed Tarnel looks once an hour.`);
  });

  const safeToReload = () =>
    byId<HTMLInputElement>("unsaved").checked ? { ok: false, reasons: ["unsaved"] } : { ok: true, reasons: [] };
  Object.assign(window, { __corvaneVersionWatch: { deploymentId, safeToReload } });
}

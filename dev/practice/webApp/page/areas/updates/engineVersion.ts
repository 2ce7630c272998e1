import { byId } from "../../../../../../src/pages/shared/page.ts";
import type { EngineRelease } from "../../../../updates/EngineReleases.ts";
import type { Area } from "../../Area.ts";
import { askPractice, element, onPress, say, tarnel } from "../../parts.ts";

let newsOf: string | undefined;

/** Which engine runs, what it brought, and the maker's buttons for the next one. */
export function engineVersion(area: Area): void {
  area.section(`
    <div class="bar">
      <h2>The engine</h2>
      <button id="publish-engine" type="button">Publish an engine</button>
      <button id="check-now" type="button" class="primary">Check now</button>
    </div>
    <p id="engine-version"></p>
    <p id="engine-check" role="status"></p>`);
  const news = area.section(`
    <div class="bar">
      <h2 id="engine-news-title"></h2>
      <button id="dismiss-engine-news" type="button">Got it</button>
    </div>
    <ul id="engine-news"></ul>`);
  news.hidden = true;

  const status = byId("engine-check");
  const refresh = () => Promise.all([showVersion(), showNews(news)]);
  area.whenOpened(refresh);
  onPress(byId("publish-engine"), status, async () => say(status, await publish({})));
  onPress(byId("check-now"), status, async () => {
    const { engine, tarnel: program } = await tarnel.updateNow();
    say(status, `Engine: ${engine.replace(/\s+/g, " ")}.\nTarnel: ${program}.`, engine.startsWith("error"));
    await refresh();
  });
  onPress(byId("dismiss-engine-news"), status, () => tarnel.dismissCuaWhatsNew(newsOf).then(refresh));
  area.trouble("Publish a badly signed engine", () => publish({ signedByStranger: true }));
  area.trouble("Publish an engine that fails its self-test", () => publish({ selfTest: "fails" }));
}

async function publish(release: EngineRelease): Promise<string> {
  const { running } = await tarnel.getCuaVersion();
  return `Engine ${await askPractice("/practice/engine-release", { ...release, running })} is published.`;
}

async function showVersion(): Promise<void> {
  const { running, source, latest, updateAvailable, heldBackReason } = await tarnel.getCuaVersion();
  const from = source === "ota" ? "came over the air" : "came with Tarnel";
  const newer = updateAvailable ? ` Version ${latest} ${heldBackReason ?? "is on its way"}.` : "";
  say(byId("engine-version"), running ? `Version ${running}, which ${from}.${newer}` : "Its version is unknown.");
}

async function showNews(section: HTMLElement): Promise<void> {
  const news = await tarnel.getCuaWhatsNew();
  section.hidden = !news?.pending;
  newsOf = news?.toVersion;
  say(byId("engine-news-title"), `New in engine ${newsOf}`);
  byId("engine-news").replaceChildren(...(news?.notes ?? []).map((line) => element("li", line)));
}

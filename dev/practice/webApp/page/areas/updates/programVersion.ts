import { byId } from "../../../../../../src/pages/shared/page.ts";
import type { ProgramRelease } from "../../../../updates/ProgramReleases.ts";
import type { Area } from "../../Area.ts";
import { askPractice, element, note, onPress, say, tarnel } from "../../parts.ts";

/** Which Tarnel runs, what it brought, and the maker's buttons for the next one. */
export function programVersion(area: Area): void {
  area.section(`
    <div class="bar">
      <h2>Tarnel</h2>
      <button id="publish-program" type="button">Publish a version</button>
      <button id="publish-critical" type="button">Publish a critical one</button>
      <button id="withdraw-program" type="button">Withdraw it</button>
    </div>
    <p id="program-version"></p>
    <p id="program-feed" role="status"></p>`);
  const news = area.section(`
    <div class="bar">
      <h2 id="program-news-title"></h2>
      <button id="dismiss-program-news" type="button">Got it</button>
    </div>
    <ul id="program-news"></ul>`);
  news.hidden = true;

  const status = byId("program-feed");
  const refresh = () => Promise.all([showVersion(), showNews(news)]);
  area.whenOpened(refresh);
  onPress(byId("publish-program"), status, async () => say(status, await publish({})));
  onPress(byId("publish-critical"), status, async () => say(status, await publish({ critical: true })));
  onPress(byId("withdraw-program"), status, async () => {
    say(status, `The feed offers ${await askPractice("/practice/withdrawal", {})} again.`);
  });
  onPress(byId("dismiss-program-news"), status, () => tarnel.dismissTarnelWhatsNew(news.dataset.version).then(refresh));
  area.trouble("Publish a wrongly signed version", () => publish({ signature: { subject: "CN=Somebody Else" } }));
  area.trouble("Damage the runtime", async () => {
    await askPractice("/practice/runtime-damage", {});
    return "The engine's package is gone. Tarnel notices at its next run or start, and repairs it at night.";
  });
  tarnel.onWatchtowerCommandResult(({ commandId, state, result }) => {
    if (result.outcome) note(`Command ${commandId} ${state}: ${result.outcome}`);
  });
}

async function publish(release: ProgramRelease): Promise<string> {
  return `Tarnel ${await askPractice("/practice/program-release", release)} is published.`;
}

async function showVersion(): Promise<void> {
  const looks = 'It looks for a new one every four hours, and at "Check now", which also asks it to install.';
  say(byId("program-version"), `This is Tarnel ${await tarnel.getVersion()}. ${looks}`);
}

async function showNews(section: HTMLElement): Promise<void> {
  const news = await tarnel.getTarnelWhatsNew();
  section.hidden = !news?.pending;
  section.dataset.version = news?.toVersion;
  say(byId("program-news-title"), `New in Tarnel ${news?.toVersion}`);
  byId("program-news").replaceChildren(...(news?.releaseNotes ?? []).map((line) => element("li", line)));
}

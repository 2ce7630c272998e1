import { globSync, readFileSync, rmSync } from "node:fs";
import { join } from "node:path";
import { expect, test } from "vitest";
import { wish } from "../../dev/practice/engine/wishes.ts";
import type { ProgramRelease } from "../../dev/practice/updates/ProgramReleases.ts";
import { crash, openArea, type Program } from "../program.ts";
import { AFTER_NEXT, HOUR, INSTALLED, installs, NEXT, offer, startAt, stateFile } from "../support/installedProgram.ts";
import { keepScreenPicture } from "../support/pictures.ts";
import type { Timer } from "../support/timers.ts";

/** Each runs the engine at a time of its own, and an install that meets it is put off. */
const IN_THE_WAY: Timer[] = ["runtime check", "warm-up"];

const updateNow = async (program: Program) =>
  (await (await program.page("main")).evaluate(() => window.corvaneTarnel.updateNow())).tarnel;
const hasCard = async (program: Program) => (await program.desk()).windows.some(({ name }) => name === "updateCard");

test.concurrent("from the feed to the card, past a recording, to the new version with its window and its news", async () => {
  await using program = await startAt(10, {
    arguments: ["--launched-at-login"],
    holding: [...IN_THE_WAY, "update notice"],
  });
  const page = await program.page("main");
  await offer(program);
  const card = await program.page("updateCard");
  await card.getByText("A new version of Corvane is available").waitFor();
  expect(await program.window("updateCard")).toMatchObject({ focusable: false, onTop: "floating" });
  expect(await card.evaluate(() => "corvaneTarnel" in window)).toBe(false);

  await page.evaluate(() => window.corvaneTarnel.setRecordingActive(true));
  await card.getByRole("button", { name: "Update now" }).click();
  await card.getByText("Corvane will update when this appointment ends").waitFor();
  await keepScreenPicture(program, "update-card-waits", card);
  await page.evaluate(() => window.corvaneTarnel.setRecordingActive(false));
  expect(await updateNow(program)).toBe(`checked: latest ${NEXT}; staged ${NEXT}; installs when the appointment ends`);
  await program.order({ clockAheadMs: 150_000 });
  await card.getByText("Updating Corvane… it will reopen by itself").waitFor();
  await keepScreenPicture(program, "update-card-updating", card);
  await program.release("update notice");

  await using next = await program.next("installer");
  expect(installs(program)).toEqual([`${NEXT} --updated --force-run`]);
  await next.said(/relaunched after the person install \(window minimized\)/);
  expect(await next.window("main")).toMatchObject({ minimized: true });
  expect(stateFile(next, "update-day.json")).toMatchObject({
    card_shown: 1,
    update_now: { card: 1, human: 1 },
    deferred_until_appointment_ends: 1,
    person_install: 1,
  });
  const newPage = await next.page("main");
  await openArea(newPage, "Updates");
  await newPage.getByText(`This is Tarnel ${NEXT}.`).waitFor();
  await newPage.getByText("Opens faster in the morning").waitFor();
  await newPage.getByRole("button", { name: "Got it" }).first().click();
  await newPage.getByText(`New in Tarnel ${NEXT}`).waitFor({ state: "hidden" });
});

test.concurrent("at night it installs by itself, and an installer that changes nothing isn't run again that night", async () => {
  await using all = new AsyncDisposableStack();
  const first = all.use(await startAt(2, { holding: IN_THE_WAY }));
  await first.order({ idleSeconds: 120 });
  await offer(first);
  const second = all.use(await first.next("installer"));
  await second.said(
    new RegExp(`version=${NEXT}[^]*relaunched after the night install .window normal.[^]*.app-update. up to date`),
  );

  await offer(second, { critical: true, installer: "installs nothing" });
  const third = all.use(await second.next("installer"));
  await third.said(new RegExp(`night .+ skipped: install_failed[^]*downloaded ${AFTER_NEXT} .critical.`));
  await (await third.page("updateCard")).getByText("A new version of Corvane is available").waitFor();
  expect(installs(first)).toEqual([`${NEXT} --updated /S --force-run`, `${AFTER_NEXT} --updated /S --force-run`]);
});

test.concurrent("behind the pane of a failed run, which nobody has dismissed, the night installs all the same", async () => {
  await using program = await startAt(2, { holding: IN_THE_WAY });
  wish(program.webApp.engineHome, { paceMs: 1, fails: { reason: "not located", at: "today's column" } });
  const page = await program.page("main");
  await page.evaluate(() => void window.corvaneTarnel.listPatients("open-dental-cua").catch(() => {}));
  await (await program.page("overlay")).getByRole("button", { name: "Dismiss" }).waitFor();
  await program.until("the camera", async () => program.leftRunning().join().includes("capture-helper"));
  await program.order({ idleSeconds: 120 });
  await offer(program);
  await using _ = await program.next("installer");
});

test.concurrent("a page that refuses, an installer that doesn't start and one that is gone leave Tarnel at work", async () => {
  await using program = await startAt(10, { holding: IN_THE_WAY });
  await program.hold("next try to update");
  const page = await program.page("main");
  // Playwright would say "Leave" for the person unless somebody else listens.
  page.on("dialog", () => {});
  await openArea(page, "Updates");
  await page.evaluate(() => {
    window.onbeforeunload = (event) => event.preventDefault();
  });
  program.updates.program.publish({ installer: "can't be started" });
  expect(await updateNow(program)).toBe(`checked: latest ${NEXT}; downloading — will apply when staged`);
  await program.said(/install deferred \(person lane\): busy/);
  expect([(await program.desk()).questions, stateFile(program, "relaunch.json")]).toEqual([[], null]);

  await page.evaluate(() => {
    window.onbeforeunload = null;
  });
  await updateNow(program);
  await program.said(/installer spawn failed[\s\S]*install deferred \(person lane\): install_failed/);
  for (const installer of globSync(join(program.userData, "app-update/**/*.exe"))) rmSync(installer);
  await page.getByText(`This is Tarnel ${INSTALLED}.`).waitFor();
  // Back would lead to the empty page that stood in the window meanwhile.
  const line = await page.context().newCDPSession(page);
  const history = async () => (await line.send("Page.getNavigationHistory")).entries;
  await program.until("a history of one page", async () => (await history()).length === 1);

  await program.release("next try to update");
  await program.said(new RegExp(`unstaged ${NEXT}: installer_missing`));
  await program.until("the card to go", async () => !(await hasCard(program)));
});

test.concurrent("only what is whole, the maker's and still on the feed is offered", async () => {
  await using program = await startAt(10);
  const feed = program.updates.program;
  for (const [release, said] of [
    [{ channelText: "<html><body>Sign in to the guest network</body></html>" }, /names no acceptable installer/],
    [{ channel: "is endless" }, /too_large/],
    [{ listed: { url: "https://127.0.0.1/Setup.exe" } }, /names no acceptable installer/],
  ] satisfies [ProgramRelease, RegExp][]) {
    feed.publish({ version: NEXT, ...release });
    expect(await updateNow(program)).toMatch(said);
  }
  const refused: [ProgramRelease, string][] = [
    [{ download: "breaks off" }, ""],
    [{ listed: { sha512: `${"A".repeat(86)}==` } }, ".*hash_mismatch"],
    [{ signature: { status: "NotSigned" } }, ".*signature_invalid"],
    [{ signature: { subject: "CN=Somebody Else" } }, ".*publisher_mismatch"],
    [{ signature: { productVersion: "0.9.0" } }, ".*version_mismatch"],
  ];
  for (const [before, [release, why]] of refused.entries()) {
    feed.publish({ version: NEXT, ...release });
    await updateNow(program);
    await program.said(new RegExp(`download failed \\(${before + 1} in a row\\)${why}`));
    expect(globSync(join(program.userData, "app-update/**/*.exe*"))).toEqual([]);
  }
  await program.said(/\(5 in a row\).* next check in 2880min/);
  await program.order({ hurryMs: 4 * HOUR });
  await program.said(/check skipped — backing off after 5 download failure\(s\), retrying in 28\d\dmin/);
  expect(readFileSync(join(program.userData, "watchtower/journal-index.jsonl"), "utf8")).toContain("update_failure");

  await program.order({ clockAheadMs: 48 * HOUR });
  await offer(program, { version: NEXT });
  const card = await program.page("updateCard");
  await keepScreenPicture(program, "update-card", card);
  await crash(card);
  await program.said(/\[update-card\] the page's process is gone/);
  feed.publish({ version: "0.9.0" });
  expect(await updateNow(program)).toBe("checked: latest 0.9.0");
  await program.said(new RegExp(`unstaged ${NEXT}: superseded by 0.9.0`));
  expect(await hasCard(program)).toBe(false);
});

test.concurrent("whenever Tarnel is killed on the way to an update, a whole version starts", async () => {
  await using all = new AsyncDisposableStack();
  const first = all.use(await startAt(10, { holding: [...IN_THE_WAY, "update notice"] }));
  first.updates.program.publish({ download: "stops in mid-body" });
  await updateNow(first);
  await first.until("half an installer", async () => globSync(join(first.userData, "app-update/**/*.part"))[0]);
  await first.kill();

  first.updates.program.publish({ version: NEXT });
  const second = all.use(await first.next("person"));
  await updateNow(second);
  await second.said(new RegExp(`version=${INSTALLED}[^]*installing ${NEXT}`));
  await second.kill();

  const third = all.use(await second.next("person"));
  first.updates.requests.length = 0;
  await third.release("update notice");
  await updateNow(third);
  await third.until("the installer", async () => installs(third).length > 0);
  await third.kill();
  expect(first.updates.requests.filter((path) => path.endsWith(".exe"))).toEqual([]);
  await all.use(await third.next("installer")).said(new RegExp(`version=${NEXT}`));
});

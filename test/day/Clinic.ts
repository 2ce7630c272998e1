/*
 * Plays a clinic's day against a real program, its database and its simulated practice software,
 * as scenes that a test calls in order. The scenes build on each other: a run left held in one is
 * let go or killed in a later one, and an update asked for early is installed near the end. The
 * current program and its page are swapped whenever the program is replaced, while the database
 * and the incidents heard so far stay. The closing checks compare what is left with what was there
 * at the start.
 */
import type { Page } from "playwright-core";
import { expect } from "vitest";
import { testPractice } from "../../dev/practice/database/testPractice.ts";
import { changesInPms } from "../../dev/practice/engine/pms/changes.ts";
import { type EngineWishes, letGo, wish } from "../../dev/practice/engine/wishes.ts";
import { playIntoMicrophone } from "../../dev/practice/sound/microphone.ts";
import { SOUNDS } from "../../dev/practice/sound/sounds.ts";
import { type Database, openDatabase } from "../../src/main/adapters/openDental/connection/database.ts";
import type { WatchtowerIncident } from "../../src/shared/channels/upkeep/watchtower.ts";
import { PATIENCE_MS } from "../patience.ts";
import { openArea, type Program } from "../program.ts";
import {
  approvalOnOverlay,
  chatShows,
  moveCrownSeating,
  startOfCrownSeating,
  typeQuestion,
} from "../steps/assistant.ts";
import { Operator } from "../steps/Operator.ts";
import { askForTask, shows } from "../steps/tasks.ts";
import { listenToVisit, startVisitWhenOffered, tellCall } from "../steps/visit.ts";
import { INSTALLED, installs, NEXT, offer, startAt } from "../support/installedProgram.ts";
import { everythingIsBack, press, pressLast } from "../support/onScreen.ts";
import { keepScreenPicture } from "../support/pictures.ts";
import { expectNoPatientNamed, leftoverFiles, leftovers, untilNone } from "./traces.ts";

/** One workstation through one day, scene by scene. The program in it is replaced by a kill and by an update. */
export class Clinic implements AsyncDisposable {
  /**
   * Disposes in reverse order: the programs go first, the latest before the earlier ones, and the
   * database connection, adopted before them, goes last.
   */
  readonly #all = new AsyncDisposableStack();
  /**
   * Gathered from every program of the day, so the id of the failed run is still known after a
   * kill.
   */
  readonly #incidents: WatchtowerIncident[] = [];
  /**
   * This, the program and the page are set by the opening scene, so that one must come first.
   */
  #practice!: Database;
  #program!: Program;
  #page!: Page;
  /** Those of a Tarnel that has done nothing yet. */
  #timersAtRest: string[] = [];

  async opens(): Promise<void> {
    const database = await testPractice();
    this.#practice = this.#all.adopt(openDatabase(database), (practice) => practice.close());
    const settings = { roomListener: { enabled: false }, teach: { enabled: true } };
    await this.#workWith(await startAt(9, { database, settings }));
    // Timers counted before this would lack some that belong to a program at rest, and those would
    // later pass for leftovers.
    await this.#hasLookedAtBothFeeds();
    this.#timersAtRest = await this.#program.timers();
  }

  async theScheduleIsSynced(): Promise<void> {
    this.#engineIs({});
    await this.#page.getByLabel("Practice software").selectOption("open-dental-cua");
    await askForTask(this.#page, "sync-calendar");
    // Waiting for the beginning first shows that the run was really taken up, not just that one
    // ended.
    await this.#program.said(/begins sync-calendar/);
    await this.#program.said(/ends sync-calendar/);
    await this.#page.locator("#task-rows").getByText("Whitford").waitFor();
    await everythingIsBack(this.#program);
  }

  /** It goes on through all that follows. */
  async aLongVisitIsHeardAndRecorded(): Promise<void> {
    await listenToVisit(this.#program, this.#page);
    await startVisitWhenOffered(this.#program, this.#page);
    // The recording needs sound to go on with while the other scenes are played.
    playIntoMicrophone(this.#program.home, SOUNDS.silence());
  }

  async anUpdateIsStagedAndWaitsForItsEnd(): Promise<void> {
    await offer(this.#program);
    const card = await this.#program.page("updateCard");
    await press(card, "Update now");
    // Asking for the update now does not install it during a visit; it is put off. The scene that
    // ends the visit checks that no installer has run until then.
    await card.getByText("Corvane will update when this appointment ends").waitFor();
    await pressLast(card, "OK");
    await everythingIsBack(this.#program);
  }

  async theAssistantAnswersAndMovesAnAppointment(): Promise<void> {
    const page = this.#page;
    await openArea(page, "Ask");
    await press(page, "Who has no e-mail address?");
    await chatShows(page, "Owen Whitford");
    await chatShows(page, "1 answered");

    const before = await startOfCrownSeating(this.#practice);
    // The model's part is scripted: first the call that moves the visit, then the closing words
    // once the call has its result.
    this.#program.webApp.model.script(moveCrownSeating("2033-05-02T14:30"), { says: "Amélie's visit is moved." });
    await typeQuestion(page, "Move Amélie Tremblay's crown seating to 2 May 2033, 2:30 pm");
    const overlay = await approvalOnOverlay(this.#program, page);
    // While the card waits, the row must be as it was. Only the approval may change it.
    expect(await startOfCrownSeating(this.#practice)).toBe(before);
    await pressLast(overlay, "Approve");
    await chatShows(page, "2 answered");
    expect(await startOfCrownSeating(this.#practice)).toBe("2033-05-02 14:30:00");
    await everythingIsBack(this.#program);
  }

  async aNoteFailsIsCorrectedAndIsWritten(): Promise<void> {
    // Held until this method returns, so that the cards stay up long enough to be answered.
    await using _cards = await this.#program.hold("settle card", "unanswered pane");
    const reason = "The chart of Amélie Tremblay takes no note of this type.";
    this.#engineIs({ fails: { reason, at: "Type the note" }, says: `[agentic] ${reason}` });
    await askForTask(this.#page, "write-note");
    let overlay = await this.#program.page("overlay");
    // Waits until the page has been told of the incident. A later scene pulls the bundle of this
    // same run.
    await this.#failedRun();
    await shows(overlay, "takes no note of this type");
    await press(overlay, "Show me how instead");
    await press(overlay, "Tell me what to do");
    await press(overlay, "Note type — I chose Financial");
    await press(overlay, "Recall");
    await pressLast(overlay, "Save this");
    await everythingIsBack(this.#program);
    // Neither the failed run nor the correction may have written anything.
    expect(this.#notes()).toEqual([]);

    // The same task is asked for again, now without the failure. The note's type at the end is the
    // one picked in the correction.
    this.#engineIs({});
    await askForTask(this.#page, "write-note");
    // Fetched anew, since the first overlay was finished before everything went back.
    overlay = await this.#program.page("overlay");
    await this.#program.until("the note", async () => this.#notes().length > 0);
    await shows(overlay, "Did that come out right?");
    await pressLast(overlay, "Looks right");
    await everythingIsBack(this.#program);
    expect(this.#notes()).toMatchObject([{ patientId: "101", noteType: "Recall" }]);
  }

  /** The engine holds still in a chart, with the patients before it read. */
  async aCallComesInDuringARun(): Promise<void> {
    // The run is left held when this scene ends. It must be followed either by the scene that lets
    // it go or by the one that kills the program.
    this.#engineIs({ patientsFirst: 3, holdsAt: "Read Owen" });
    await openArea(this.#page, "Today");
    await press(this.#page, "Read today's patients");
    await this.#program.said(/\[practice\] holding/);
    await tellCall(this.#page);
    const card = await this.#program.page("liveCall");
    await card.getByText("Maya Okafor", { exact: true }).waitFor();
    await keepScreenPicture(this.#program, "day-call-during-run", card);
    // The call's card must not take the place of the overlay that belongs to the run.
    expect((await this.#program.window("overlay")).visible).toBe(true);
    const task = { adapter_id: "open-dental-cua", task_id: "claim-status" };
    // The held run still has the screen, so a second one is refused rather than queued.
    expect((await this.#operator().send("run_task", task)).result.error).toBe("busy");
  }

  async theRunAndTheCallEnd(): Promise<void> {
    letGo(this.#program.webApp.engineHome);
    // The count includes the patients read before the hold, so the call has cost the run nothing.
    await this.#page.getByText("3 patients, 10 visits today.").waitFor();
    await tellCall(this.#page, { status: "ended", endedAtMs: Date.now() });
    await everythingIsBack(this.#program);
  }

  async anOperatorPingsAndPullsTheFailedRun(): Promise<void> {
    const operator = this.#operator();
    const ping = await operator.send("ping");
    expect(ping.result).toMatchObject({ pong: true, tarnel_version: INSTALLED, room_listener: { enabled: true } });
    // After a kill this asks the new program for a run of the old one, so the bundle must have
    // outlived it.
    const files = await operator.fetchFiles("pull_bundle", { run_id: await this.#failedRun() });
    expect(files["stderr.log"]).toContain("takes no note of this type");
  }

  async theVisitEnds(): Promise<void> {
    // The update has been waiting since the morning, and the visit is still on.
    expect(installs(this.#program)).toEqual([]);
    await openArea(this.#page, "Visit");
    await press(this.#page, "End the visit");
    await this.#program.said(/recording ended/);
  }

  async tarnelIsKilledAndStartedAgain(): Promise<void> {
    await this.#program.kill();
    await this.#replaceProgram("person");
    // The one orphan is the run that was held when the kill came, so that scene must come before
    // this one.
    await this.#program.said(/startup sweep: 1 orphan run\(s\) sealed/);
    // At once, not only when the next run happens to tidy up.
    expect(leftoverFiles(this.#program)).not.toContainEqual(expect.stringContaining("suspend.signal"));
    await this.#program.said(/\[app-update\] downloaded/);
    // Puts the update off, so that the next scene has to ask for it through the page API.
    await pressLast(await this.#program.page("updateCard"), "Later");
    // Still the one note of the morning: neither the kill nor the new start has written it twice.
    expect(this.#notes()).toHaveLength(1);
  }

  /** The wish for it went with the killed program; its installer did not. */
  async theUpdateIsAskedForAgain(): Promise<void> {
    await this.#page.evaluate(() => window.corvaneTarnel.updateNow());
  }

  async theUpdateIsInstalled(): Promise<void> {
    // The page gets some minutes after a visit to finish its note.
    await this.#program.order({ clockAheadMs: 150_000 });
    // Its turn comes every half minute, and an engine that warms up just then puts it off.
    await this.#program.until("the installer", async () => installs(this.#program).length > 0, 4 * PATIENCE_MS);
    await this.#replaceProgram("installer");
    // One installer in the whole day, also where the update was asked for twice.
    expect(installs(this.#program)).toHaveLength(1);
    await this.#page.getByText(`Inside Tarnel ${NEXT}`).waitFor();
    await this.#hasLookedAtBothFeeds();
    // After an install it looks after its shortcuts for ten minutes.
    await this.#program.order({ hurryMs: 10 * 60_000 });
  }

  async closes(): Promise<void> {
    // The order matters: the files are looked at once, without patience, so nothing may be running
    // that still writes or tidies.
    expect(await this.#program.quit()).toBe(0);
    await untilNone("Running after the quit", async () => this.#program.leftRunning());
    expect(leftoverFiles(this.#program)).toEqual([]);
  }

  nothingIsLeftOver(): Promise<void> {
    // The measure is the timers of the day's first program, also after a kill or an update.
    return untilNone("Left over", () => leftovers(this.#program, this.#page, this.#timersAtRest));
  }

  noPatientIsNamed(): void {
    expectNoPatientNamed(this.#program, this.#incidents);
  }

  /** By the Tarnel that ran last. */
  get said(): string {
    // Empty if the opening failed before there was a program, since the failure handler reads this
    // in any case.
    return this.#program?.output ?? "";
  }

  [Symbol.asyncDispose](): Promise<void> {
    return this.#all.disposeAsync();
  }

  async #workWith(program: Program): Promise<void> {
    // Handed to the stack before anything else can fail, so a program that does not get ready is
    // still stopped.
    this.#program = this.#all.use(program);
    const page = await program.page("main");
    this.#page = page;
    // Must come before the subscription, which looks this function up in the page. Each new
    // program has a new page and needs both again.
    await page.exposeFunction("noteIncident", (incident: WatchtowerIncident) => this.#incidents.push(incident));
    await page.evaluate(() => void window.corvaneTarnel.onWatchtowerIncident(Reflect.get(window, "noteIncident")));
    await page.getByText("Connected to the practice's database").waitFor();
  }

  async #replaceProgram(by: "person" | "installer"): Promise<void> {
    const old = this.#program;
    // From here on the fields mean the new program, so the old one is kept in a variable to see
    // its processes end.
    await this.#workWith(await old.next(by));
    await untilNone("Running on from the Tarnel before", async () => old.leftRunning());
  }

  /** By then, all that it repeats through the day is planned. */
  async #hasLookedAtBothFeeds(): Promise<void> {
    await this.#program.said(/\[web-refresh\] baseline/);
    await this.#program.said(/\[app-update\] up to date/);
  }

  /** Its id. A busy machine may have had other incidents before. */
  #failedRun(): Promise<string> {
    const ofTheNote = ({ error_code }: WatchtowerIncident) => error_code === "contract_fail";
    // Returns at once if the incident is already known, and otherwise asks again until it has
    // come.
    return this.#program.until("the note's incident", async () => this.#incidents.find(ofTheNote)?.run_id);
  }

  #operator(): Operator {
    // Made anew for each use, so it does not hold on to a program that has been replaced.
    return new Operator(this.#program, this.#page);
  }

  #engineIs(wishes: EngineWishes): void {
    // The wishes come last, so a scene may set a pace of its own.
    wish(this.#program.webApp.engineHome, { paceMs: 5, ...wishes });
  }

  #notes() {
    return changesInPms(this.#program.webApp.engineHome);
  }
}

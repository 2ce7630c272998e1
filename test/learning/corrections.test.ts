/*
 * Plays a person who judges and corrects the agent's runs on the overlay, and follows a correction
 * from the pressed button to the stored rule, the ledgers and the next note. One program serves
 * all the tests. `start` sets the engine's wishes, begins a run and then points `overlay` at its
 * page, so it comes before `press` and `sees`. The outcome is read by importing the program's own
 * stores into this process, which works once `beforeAll` has pointed the environment at the
 * program's folders.
 */
import type { Page } from "playwright-core";
import { afterAll, beforeAll, beforeEach, describe, expect, it, vi } from "vitest";
import { readSkill } from "../../dev/practice/engine/library/skills.ts";
import { changesInPms } from "../../dev/practice/engine/pms/changes.ts";
import { type EngineWishes, wish } from "../../dev/practice/engine/wishes.ts";
import type { PageTaskId } from "../../dev/practice/webApp/page/areas/tasks/taskList.ts";
import { readEntry } from "../../src/main/preferences/ledgers/adjustments.ts";
import { readApplied } from "../../src/main/preferences/ledgers/applied.ts";
import { listPrefs } from "../../src/main/preferences/store.ts";
import { getReceiptStore } from "../../src/main/tasks/receipts/ReceiptStore.ts";
import { openArea, type Program, startProgram } from "../program.ts";
import { askForTask, shows } from "../steps/tasks.ts";
import { tellCall } from "../steps/visit.ts";
import { actUntil, dismissPane, everythingIsBack, pressLast } from "../support/onScreen.ts";
import { keepScreenPicture } from "../support/pictures.ts";

let program: Program;
let webApp: Page;
let overlay: Page;

/**
 * A function, because `program` is assigned only in `beforeAll`.
 */
const engineHome = () => program.webApp.engineHome;
const keepPicture = (name: string) => keepScreenPicture(program, `corrections-${name}`, overlay);
const sees = (words: string) => shows(overlay, words);
const press = (name: string) => overlay.getByRole("button", { name }).click();
const lastNoteType = () => changesInPms(engineHome()).at(-1)?.noteType;
/** How the clinic's only rule stands in the store and in the ledger of corrections. */
const standing = () => listPrefs().map(({ status, pref_id }) => `${status}, ${readEntry(pref_id).state}`);

/** The overlay's page is there when the engine gets to work. */
async function start(run: () => Promise<unknown>, wishes: EngineWishes): Promise<void> {
  program.output = "";
  // The wishes must be in place before the run begins. Those of the test are spread last, so
  // `patientsFirst: 0` replaces the 1 given here.
  wish(engineHome(), { paceMs: 5, patientsFirst: 1, ...wishes });
  await run();
  overlay = await program.page("overlay");
}

const runTask = (taskId: PageTaskId, wishes: EngineWishes) => start(() => askForTask(webApp, taskId), wishes);
const writeNote = (wishes: EngineWishes = {}) => runTask("write-note", wishes);

function walkCharts(wishes: EngineWishes = {}): Promise<void> {
  // Remembered patients could answer the button without a walk, so they are cleared first.
  return start(async () => {
    await webApp.evaluate(() => window.corvaneTarnel.clearAllAdapterCaches());
    await openArea(webApp, "Today");
    await webApp.getByText("Read today's patients").click();
  }, wishes);
}

/** Presses the last button, and sees the words that follow. */
async function finishWith(button: string, words: string, picture?: string): Promise<void> {
  // The hold is set before the button is pressed, so that the closing pane stays up until its
  // words have been seen and its picture taken. Only after the release can everything go back.
  await program.hold("last pane");
  await press(button);
  await sees(words);
  if (picture) await keepPicture(picture);
  await program.release("last pane");
  await everythingIsBack(program);
}

/** Only the card says thanks, and has the button that takes a run over. */
async function showRunsOnCard(): Promise<void> {
  await webApp.evaluate(() => window.corvaneTarnel.saveSettings({ appearance: { agentOverlay: "card" } }));
}

beforeAll(async () => {
  // What is named under `holding` is held from the start, and no test here releases it.
  program = await startProgram({
    settings: { teach: { enabled: true } },
    holding: ["settle card", "correction's question", "fleet's pulls"],
  });
  webApp = await program.page("main");
  // This process reads the program's own files.
  vi.stubEnv("CORVANE_CUA_HOME", engineHome());
  // Both variables can be set only now, since the folders are known once the program has started.
  vi.stubEnv("LOCALAPPDATA", program.home);
});
beforeEach(async () => {
  // The page names its clinic when it loads, and finds no rules then.
  await webApp.evaluate(() => window.corvaneTarnel.prefsAdoptClinic("nobody"));
  // Undoes the choice of the card that `showRunsOnCard` may have saved in an earlier test.
  await webApp.evaluate(() => window.corvaneTarnel.saveSettings({ appearance: {} }));
  // The reload makes the page name its clinic again after "nobody" was adopted; the practice
  // software is then chosen anew.
  await webApp.reload();
  await webApp.getByLabel("Practice software").selectOption("open-dental-cua");
});
afterAll(() => program.stop());

describe("a person has a say in how the agent works", () => {
  it("has a note written, refines it, and finds the rule in effect in the next run", async () => {
    await showRunsOnCard();
    await writeNote();
    await sees("Did that come out right?");
    // The note type without any rule, against which the correction below is measured.
    expect(lastNoteType()).toBe("Financial");
    await keepPicture("1-settle");
    await press("Something's off");
    await sees("What should I have done differently?");
    await keepPicture("2-field");
    await press("Note type — I chose Financial");
    await sees("What should the note type have been?");
    await keepPicture("3-value");
    await press("Recall");
    await sees("This applies to every note I write in Open Dental.");
    await keepPicture("4-sentence");
    await finishWith("Save this", "Saved. I'll use it next time.", "5-saved");

    // The run itself had succeeded, but the person's complaint marks its receipt as failed, and
    // the rule points back to that receipt. Picked after a finished run, the rule is active at
    // once, whereas the next test's rule, made from a stopped run, begins on trial.
    const [receipt] = await getReceiptStore().list();
    expect(receipt?.failure).toMatchObject({ code: "user_reported" });
    const text = "When writing a note in Open Dental, set the note type to Recall. Do not use Financial.";
    expect(listPrefs()).toMatchObject([{ text, status: "active", source: "pick", origin_receipt_id: receipt?.id }]);

    await writeNote();
    await sees("Did that come out right?");
    expect(lastNoteType()).toBe("Recall");
    // The second run is the only one that the rule has been applied to.
    expect(Object.values(readApplied())).toMatchObject([{ count: 1 }]);
    await finishWith("Looks right", "Thanks — that run is on the record", "6-approved");
    const skill = () => readSkill("opendental", "write_note");
    await program.until("the skill to move up", async () => skill()?.trust === "live-verified");
  });

  it("stops a run to correct it; the correction is tried, approved, used, and stood down", async () => {
    await showRunsOnCard();
    // Holding the engine at the typing keeps the run alive long enough to be taken over. By then a
    // change may have been made, which is why the pane asks for a look at the chart.
    await writeNote({ holdsAt: "typing it in" });
    await program.said(/\[practice\] holding/);
    await press("Show me how instead");
    await sees("Note writing stopped at step 3. The change may have been made: check the patient's chart before you");
    await keepPicture("7-chooser");
    await press("Tell me what to do");
    await press("Note type — I chose Financial");
    await press("Insurance");
    await finishWith("Save this", "I haven't tried it yet", "8-on-trial");
    expect(standing()).toEqual(["trial, unchecked"]);

    await writeNote();
    await sees("Did that come out right?");
    // A rule on trial is already followed, as the note type shows, but its standing changes only
    // when the person approves the result.
    expect([lastNoteType(), standing()]).toEqual(["Insurance", ["trial, unchecked"]]);
    await finishWith("Looks right", "Thanks — that run is on the record");
    expect(standing()).toEqual(["active, checked"]);

    // The engine now disregards the rule, and the person approves the result all the same. One
    // such run leaves the rule as it was; the second disables it.
    for (const after of ["active, checked", "disabled, auto-reverted"]) {
      await writeNote({ ignoresRules: true });
      await finishWith("Looks right", "Thanks — that run is on the record");
      expect(standing()).toEqual([after]);
    }
  });

  it("is offered the chooser on a failure, and gets the failure back", async () => {
    await writeNote({ fails: { reason: "The list of types didn't open.", at: "type" } });
    await sees("The list of types didn't open.");
    await press("Show me how instead");
    await sees("Note writing stopped at step 2.");
    // Leaving the chooser has to bring the failure's own pane back, from which the chooser can be
    // opened again.
    await press("Never mind");
    await sees("The list of types didn't open.");
    await press("Show me how instead");
    await sees("Either way, this run is finished");
    // Set just before the button is pressed, so that the recorder is what crashes; the note's run
    // is over by then.
    wish(engineHome(), { trouble: "crashes at once" });
    await press("Show me how");
    await sees("I couldn't start recording, so nothing was shown to me.");
    await keepPicture("9-no-recorder");
    await dismissPane(program);
  });

  it("stops a note on a call's card by Esc, and not by what is pressed on an old failure's pane", async () => {
    await writeNote({ fails: { reason: "The list of types didn't open.", at: "type" } });
    await sees("The list of types didn't open.");
    await tellCall(webApp);
    // Counted after the failed run, so that the check at the end concerns the second note only.
    const written = changesInPms(engineHome()).length;
    program.output = "";
    // `start` isn't used here: the new run belongs to the call's card, while `overlay` stays with
    // the old failure's pane.
    wish(engineHome(), { paceMs: 5, holdsAt: "typing it in" });
    await askForTask(webApp, "write-note");
    await program.said(/\[practice\] holding/);
    await press("Show me how instead");
    await sees("Note writing stopped at step 2.");
    await press("Tell me what to do");
    await press("Note type");
    await press("Back");
    await press("Show me how — I'll walk you through it");
    await sees("I couldn't start recording — I'm in the middle of another job.");
    // The recording was refused and the engine at work is still there, so the buttons on the old
    // pane haven't touched the new run.
    expect(program.engines()).toHaveLength(1);

    await program.hold("unanswered pane");
    // Key code 1 is Esc. The old pane is held meanwhile, and the run counts as stopped when no
    // engine is left.
    await actUntil(program, { kind: "key", keycode: 1 }, () => program.engines().length === 0);
    const callCard = await program.page("liveCall");
    await callCard.getByText("Stopped.", { exact: true }).waitFor();
    await keepScreenPicture(program, "corrections-call-stopped", callCard);
    await callCard.getByText("may have been made: check the patient's chart before you try again.").waitFor();
    expect(changesInPms(engineHome())).toHaveLength(written);
    await program.release("unanswered pane");
    // The program is shared, so the call is ended before the next test.
    await tellCall(webApp, { status: "ended" });
    await dismissPane(program);
  });

  it("is sent to the web app to teach a workflow anew that has failed", async () => {
    await runTask("run-skill", { fails: { reason: "The menu has moved." } });
    // A failed workflow isn't taught on the overlay: the pane closes, and the request turns up in
    // the web app.
    await pressLast(overlay, "Show me how instead");
    await everythingIsBack(program);
    await webApp.getByText("Somebody wants to teach run-skill").waitFor();
  });

  it("writes out a correction of the chart walk, and approves its check", async () => {
    await walkCharts({ patientsFirst: 0, fails: { reason: "click target not located" } });
    await sees("UI didn't match");
    await press("Show me how instead");
    await press("Tell me what to do");
    await sees("What should I have done differently?");
    await keepPicture("10-walk-picker");
    // A rule in free words can't be picked from the overlay's choices, so the person is sent to
    // the web app, where the new rule begins on trial.
    await pressLast(overlay, "Something else — I'll write it out in Corvane");
    await everythingIsBack(program);
    await webApp.getByText('Write your rule for "Read record"').waitFor();
    await openArea(webApp, "Learning");
    await webApp.getByLabel("New rule").fill("Open the chart from the toolbar");
    await webApp.getByRole("button", { name: "Add rule" }).click();
    await webApp.getByRole("cell", { name: "On trial" }).waitFor();

    // Approving a run that didn't follow the rule proves nothing about it, so the rule stays on
    // trial.
    await walkCharts({ ignoresRules: true });
    await sees("Chart sync finished");
    await finishWith("Looks right", "That run didn't use your version.", "11-not-used");
    expect(standing()).toEqual(["trial, unchecked"]);

    await tellCall(webApp);
    program.output = "";
    // During a call there is no card to ask whether the run came out right, so a rule on trial
    // must not be put to use. The memory is cleared so that listing the patients needs a real
    // walk.
    await webApp.evaluate(() => window.corvaneTarnel.clearAllAdapterCaches());
    await webApp.evaluate(() => window.corvaneTarnel.listPatients("open-dental-cua"));
    expect(program.output, "where no card can ask").not.toContain("[prefs] in-effect");
    await tellCall(webApp, { status: "ended" });
    await everythingIsBack(program);

    // With the call over and the rule followed, the same approval now makes it active.
    await walkCharts();
    await sees("Chart sync finished");
    await keepPicture("12-walk-check");
    await pressLast(overlay, "Looks right");
    await everythingIsBack(program);
    expect(standing()).toEqual(["active, checked"]);
  });
});

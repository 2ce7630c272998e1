/*
 * Checks the progress line from the outside: lists of steps go through reduceProgressHud, and the
 * assertions read progressHudView or the identity of the returned model. The small builders make
 * steps and models with fixed times, so no clock is involved. The groups cover the line for the
 * step under way, the rows of finished steps, and how one model follows another over several
 * events.
 */
import { describe, expect, it } from "vitest";
import type { OverlayStep } from "../chrome/overlayState.ts";
import { initialProgressHud, type ProgressHudModel, progressHudView, reduceProgressHud } from "./progressHud.ts";

/**
 * Without endedAtMs, so the step counts as running unless a case says otherwise.
 */
const step = (fields: Partial<OverlayStep> = {}): OverlayStep => ({
  id: "turn-1",
  title: "Open the chart",
  startedAtMs: 0,
  ...fields,
});
const done = (fields: Partial<OverlayStep>) => step({ endedAtMs: 1, ...fields });
/**
 * The default model starts at 0 and the event comes at 10; cases about time pass in an earlier
 * model and a later nowMs.
 */
const running = (steps: OverlayStep[], model = initialProgressHud(0), nowMs = 10): ProgressHudModel =>
  reduceProgressHud(model, { type: "state", kind: "running", steps, nowMs });
const view = (steps: OverlayStep[]) => progressHudView(running(steps));

describe("the current line", () => {
  // The ended step "0" in front matters: a sole step without output would show "Getting started"
  // in place of its title.
  it.each<[string, OverlayStep[], string, string]>([
    ["a first step that has said nothing", [step()], "Getting started", ""],
    ["a first step with words", [step({ thoughts: "Searching" })], "Open the chart", "Searching"],
    ["a numbered step", [done({ id: "0" }), step({ title: "Step 3" })], "Deciding the next step", ""],
    ["an ended step", [done({ thoughts: "Found it" })], "Deciding the next step", ""],
    ["dots in a title", [done({ id: "0" }), step({ title: "looking... Found it..." })], "Looking. Found it", ""],
  ])("%s", (_, steps, current, live) => {
    expect(view(steps)).toMatchObject({ current, live });
  });

  // The title is "Open the chart" throughout. "Now" is filler, while "opening" is neither filler
  // nor a word of the title, so that line shows.
  it.each([
    ["only the title's words and filler", "Now open the chart.", ""],
    ["a name inside the sentence", "Open the chart for Tuesday.", "Open the chart for Tuesday."],
    ["another verb", "Now opening the chart", "Now opening the chart"],
    ["a last word still being written", "Open the ch", ""],
    ["words quoted from the screen", "Open 'the chart' it's “here”", "Open 'the chart' it's “here”"],
    ["the engine's heartbeat", "Looking at the screen and deciding the next step...", ""],
  ])("shows the words being written unless they restate the title: %s", (_, streamingThought, live) => {
    expect(view([done({ id: "0" }), step({ streamingThought })]).live).toBe(live);
  });

  it("keeps the first thought of an unnamed step to itself: it becomes the step's name", () => {
    const unnamed = (fields: Partial<OverlayStep>) =>
      view([done({ id: "0" }), step({ title: "Step 2", ...fields })]).live;
    // Nothing is finished yet, so the words being written may become the name.
    expect(unnamed({ streamingThought: "Reading names" })).toBe("");
    expect(unnamed({ thoughts: "Reading names", streamingThought: "Ten so far" })).toBe("Ten so far");
    expect(unnamed({ thoughts: "Reading names" })).toBe("");
    expect(unnamed({ thoughts: "Reading names\nTen so far" })).toBe("Ten so far");
    // With titles of its own the step is not named by its thought, so even a single one shows.
    expect(unnamed({ thoughts: "Reading names", titles: "own" })).toBe("Reading names");
  });

  it("keeps the end of a long narration, without half a word at its start", () => {
    // 60 words of four characters make 299 with their spaces. The last 240 begin at the space
    // before "w012", so 239 characters remain.
    const words = Array.from({ length: 60 }, (_, i) => `w${String(i).padStart(3, "0")}`).join(" ");
    const { live } = view([step({ thoughts: words })]);
    expect(live.length).toBeLessThanOrEqual(240);
    // The space before the live text proves that it starts at a whole word.
    expect(words.endsWith(` ${live}`)).toBe(true);
  });
});

describe("the finished steps", () => {
  const row = (fields: Partial<OverlayStep>) => view([done(fields)]).done[0];

  // Each case gives the step's fields, then the glyph and text of its row. The thoughts case shows
  // that only the first line names a step, and the last that a recorded outcome beats the summary.
  it.each<[Partial<OverlayStep>, string, string]>([
    [{ title: "use tab order", kind: "rule" }, "·", "Use tab order — your rule"],
    [{ title: "Which day?", kind: "question", summary: "Picked Tuesday" }, "?", "Picked Tuesday"],
    [{ title: "Step 4", summary: "refused: would overwrite" }, "▲", "Held by a safety check"],
    [{ title: "Step 4", summary: "executed click; verification failed" }, "×", "That step didn't work"],
    [{ title: "Step 4", summary: "found 12 patients" }, "✓", "Found 12 patients"],
    [{ title: "Step 4", thoughts: "scrolling down\nmore rows", summary: "executed" }, "✓", "Scrolling down"],
    [{ title: "", titles: "own", thoughts: "Reading row 3", summary: "reading row 3." }, "✓", "Deciding the next step"],
    [{ title: "Save", outcome: "skipped", summary: "executed" }, "○", "Save"],
  ])("%j", (fields, glyph, text) => {
    expect(row(fields)).toMatchObject({ glyph, text });
  });

  it("fold when they repeat, and the newest six stay", () => {
    const texts = (steps: Partial<OverlayStep>[]) =>
      view(steps.map((fields, i) => done({ id: `${i}`, ...fields }))).done.map(({ id, text }) => `${id} ${text}`);
    // The id "1" shows that the later of the two rows is the one kept.
    expect(texts([{ title: "Check the schedule." }, { title: "check the schedule" }])).toEqual([
      "1 Check the schedule",
    ]);
    // Both rows read "Deciding the next step", which does not fold.
    expect(texts([{ title: "" }, { title: "" }])).toHaveLength(2);
    // Both have the same title, but rows marked as failed do not fold.
    expect(texts([{ outcome: "failed" }, { outcome: "failed" }])).toHaveLength(2);
    // Seven rows that differ: the oldest, "0 A", drops out.
    expect(texts("abcdefg".split("").map((title) => ({ title })))).toEqual(["1 B", "2 C", "3 D", "4 E", "5 F", "6 G"]);
  });
});

describe("the line over time", () => {
  it("says that the engine thinks until its words go on", () => {
    const started = running([step({ thoughts: "Searching" })]);
    const thinking = reduceProgressHud(started, { type: "thinking", text: "weighing options", nowMs: 20 });
    expect(progressHudView(thinking)).toMatchObject({ live: "Thinking it through", liveKind: "thinking" });
    // Only the spacing differs, so the signature is equal and the same record comes back, with its
    // time still at 20.
    expect(reduceProgressHud(thinking, { type: "thinking", text: " weighing  options", nowMs: 30 })).toBe(thinking);
    // The new thought restates the title and is not shown, yet it was heard at 40, after the
    // thinking at 20, so the cue goes.
    const spoke = running([step({ thoughts: "Searching\nOpen the chart" })], thinking, 40);
    expect(progressHudView(spoke)).toMatchObject({ live: "", liveKind: "none" });
  });

  it("hides while a person decides and comes back with its rows", () => {
    const started = running([done({}), step({ id: "2", title: "Save" })]);
    const settling = reduceProgressHud(started, { type: "state", kind: "settle", nowMs: 20 });
    expect(progressHudView(settling)).toMatchObject({ visible: false, done: [{ text: "Open the chart" }] });
    // Settle and error lead to the same phase, so the second changes nothing.
    expect(reduceProgressHud(settling, { type: "state", kind: "error", nowMs: 30 })).toBe(settling);
    expect(progressHudView(running([step()], settling)).visible).toBe(true);
  });
});

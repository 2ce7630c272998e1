import { expect, onTestFinished, test, vi } from "vitest";
import { DemoFeed } from "./DemoFeed.ts";
import { buildTeachFeedView } from "./view.ts";

const line = (fields: object) => ({ event: "demo_event", ...fields });

test.each([
  [{ kind: "click", control_type: "list_item" }, "Click · List Item"],
  [{ kind: "double_click", control_type: " " }, "Double-click"],
  [{ kind: "key", key: " Return " }, "Enter"],
  [{ kind: "key", key: "TAB" }, "Tab"],
  [{ kind: "key", key: "ctrl+s+page_down" }, "Ctrl+S+Page Down"],
  [{ kind: "key" }, "Key"],
  [{ kind: "type_summary", type_summary: { length: 3.7, kind: "Digits" } }, "Typed 3 digits"],
  [{ kind: "type_summary", type_summary: { length: "-2" } }, "Typed 0 characters"],
  [{ kind: "type_summary", type_summary: { length: 1, kind: "words" } }, "Typed 1 word"],
  [{ kind: "type_summary", type_summary: "Ann Lee" }, "Typed"],
  [{ kind: "window", app_label: "x".repeat(60) }, `Switched to ${"x".repeat(48)}`],
  [{ kind: "scroll" }, undefined],
])("%j is the chip %s", (fields, label) => {
  const feed = new DemoFeed("d", () => {});
  feed.pushInputFeed(line(fields));
  expect(buildTeachFeedView(feed.snapshot()).inputs[0]?.label).toBe(label);
});

test("the panel shows the last two sentences, and the one that is being said", () => {
  const feed = new DemoFeed("d", () => {});
  const captionsAfter = (...texts: string[]) => {
    for (const text of texts) feed.pushCaptionFeed({ text, isFinal: !text.endsWith("…") });
    return buildTeachFeedView(feed.snapshot()).captions;
  };
  expect(captionsAfter(" ", "A", "B", "C…")).toEqual({ finals: ["A", "B"], interim: "C…" });
  expect(captionsAfter("D")).toEqual({ finals: ["B", "D"], interim: "" });
  expect(feed.snapshot().map(({ seq }) => seq)).toEqual([1, 2, 3, 4]);
});

test("a burst is painted once and kept by its last 200; a closed feed takes and paints nothing", () => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  const repaint = vi.fn();
  const feed = new DemoFeed("d", repaint);
  const click = (seq: number) => feed.pushInputFeed(line({ kind: "click", seq }));
  click(0);
  vi.advanceTimersByTime(99);
  for (let seq = 1; seq <= 200; seq += 1) click(seq);
  vi.advanceTimersByTime(1);
  expect(repaint).toHaveBeenCalledOnce();
  click(201);
  feed.close();
  click(202);
  vi.runAllTimers();
  expect([repaint.mock.calls.length, feed.snapshot()[0]?.seq, feed.snapshot().length]).toEqual([1, 2, 200]);
});

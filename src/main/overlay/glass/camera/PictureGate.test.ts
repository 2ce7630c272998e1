import { afterEach, beforeEach, expect, test, vi } from "vitest";
import type { FrameVerdict } from "../../../../shared/chrome/frameMatch.ts";
import { PictureGate } from "./PictureGate.ts";

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

/** The verdicts come in their order; after them, none comes. */
function gateWith(...verdicts: FrameVerdict[]) {
  const shown: string[] = [];
  const gaveUp = vi.fn(() => gate.close());
  const gate: PictureGate = new PictureGate(
    {
      deliver: ({ jpeg }) => shown.push(String(jpeg)) > 0,
      isBlank: (jpeg) => String(jpeg) === "black",
      verify: () => new Promise((resolve) => verdicts[0] && resolve(verdicts.shift() as FrameVerdict)),
    },
    gaveUp,
  );
  async function film(pictures: string, everyMs = 125): Promise<void> {
    for (const picture of pictures.split(" ")) {
      gate.take({ jpeg: Buffer.from(picture), monitor: [0, 0, 2, 2], width: 2, height: 2 });
      await vi.advanceTimersByTimeAsync(everyMs);
    }
  }
  return { gate, shown, gaveUp, film };
}

test("the same picture goes out once a second, and a blank one never", async () => {
  const { gate, shown, gaveUp, film } = gateWith("match");
  await film("black black a a a black black black a b", 400);
  expect(shown).toEqual(["a", "a", "b"]);
  expect(gate.counts).toMatchObject({ same: 2, blank: 5, sent: 3 });
  expect(gaveUp).not.toHaveBeenCalled();
});

test("a camera that has only ever shown black is given up", async () => {
  const { gaveUp, film } = gateWith();
  await film("black black black");
  expect(gaveUp).toHaveBeenCalledWith("blank-frame");
});

test("nothing is shown before the first verdict, which is waited for no longer than 1.5 s", async () => {
  const { shown, film } = gateWith();
  await film("a b", 749);
  expect(shown).toEqual([]);
  await vi.advanceTimersByTimeAsync(2);
  expect(shown).toEqual(["b"]);
});

test("after a mismatch only a match lets pictures through again", async () => {
  const { shown, gaveUp, film } = gateWith("mismatch", "unknown", "match", "mismatch", "mismatch");
  await film("a b c", 460);
  expect(shown).toEqual([]);
  await film("d");
  expect(shown).toEqual(["d"]);
  await vi.advanceTimersByTimeAsync(3000);
  await film("e f", 300);
  expect([shown, gaveUp.mock.calls]).toEqual([["d", "e"], []]);
  await vi.advanceTimersByTimeAsync(100);
  expect(gaveUp).toHaveBeenCalledWith("screen-mismatch");
});

test("pictures are held back for six seconds at most", async () => {
  const { gaveUp, film } = gateWith("mismatch");
  await film("a b c d e f", 1000);
  expect(gaveUp).not.toHaveBeenCalled();
  await film("g");
  expect(gaveUp).toHaveBeenCalledWith("screen-mismatch");
});

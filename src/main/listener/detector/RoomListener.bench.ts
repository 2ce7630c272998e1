import { getHeapSpaceStatistics, setFlagsFromString } from "node:v8";
import { runInNewContext } from "node:vm";
import { expect, test } from "vitest";
import { SAMPLE_RATE, SOUNDS } from "../../../../dev/practice/sound/sounds.ts";
import { atLeast, atMost } from "../../../../test/cost/limits.ts";
import { ROOM_LISTENER_CHUNK_SAMPLES as CHUNK } from "../../../shared/roomCapture.ts";
import { defaultRoomContext } from "./decision/context.ts";
import { RoomListener } from "./RoomListener.ts";

const visit = SOUNDS.visit();

/** As in the program: ten chunks and one update a second. */
function talkTo(listener: RoomListener): (seconds: number) => void {
  const length = Math.floor(visit.length / SAMPLE_RATE);
  let second = 0;
  return (seconds) => {
    for (const end = second + seconds; second < end; second += 1) {
      const from = (second % length) * SAMPLE_RATE;
      for (let at = from; at < from + SAMPLE_RATE; at += CHUNK) listener.push(visit.subarray(at, at + CHUNK));
      listener.update(second * 1000, defaultRoomContext());
    }
  };
}

test("with both tiers it runs at least 200 times faster than two voices talk", () => {
  const talk = talkTo(new RoomListener());
  talk(120);
  // The processor's time: other programs on a busy machine don't count.
  const before = process.threadCpuUsage();
  talk(600);
  const { user, system } = process.threadCpuUsage(before);
  atLeast("times that the detector is faster than its sound", 600e6 / (user + system), 200);
});

test("after eight hours it holds no more memory than after ten minutes", { timeout: 900_000 }, () => {
  setFlagsFromString("--expose-gc");
  const collect: () => void = runInNewContext("gc");
  const held = () => {
    // What the compiler no longer needs takes several rounds to go.
    for (let round = 0; round < 10; round += 1) collect();
    const data = getHeapSpaceStatistics().filter(({ space_name }) => !/code|trusted/.test(space_name));
    return Math.round(
      data.reduce((sum, space) => sum + space.space_used_size, process.memoryUsage().arrayBuffers) / 1024,
    );
  };
  // The whole heap also grows by what the compiler learns, so each listener is weighed by what its end frees. The
  // first one stays, and keeps the compiled code alive.
  const listeners = [600, 600, 8 * 3600].map((seconds) => {
    const listener = new RoomListener();
    talkTo(listener)(seconds);
    return listener;
  });
  const weighLast = () => {
    const before = held();
    listeners.length -= 1;
    return before - held();
  };
  const [late, early] = [weighLast(), weighLast()];
  expect(early).toBeGreaterThan(0);
  // An utterance more or less in the window, and the heap's own unrest.
  atMost(`KiB more in the detector after eight hours than its ${early} after ten minutes`, late - early, 15);
});

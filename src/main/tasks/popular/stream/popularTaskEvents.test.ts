import { expect, it, onTestFinished, vi } from "vitest";
import { emitPopularTaskDelta, followRun } from "./popularTaskEvents.ts";

it("tells a page the first and the latest thoughts of a flood, and all else in its order", async () => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  const heard: string[] = [];
  const flood = (name: string) => {
    for (let n = 1; n <= 20_000; n += 1) emitPopularTaskDelta({ runId: "run", kind: "thought", text: `${name} ${n}` });
  };
  const told = (name: string) => [...Array.from({ length: 50 }, (_, n) => `${name} ${n + 1}`), `${name} 20000`];

  await followRun(
    "run",
    { isDestroyed: () => false, send: (_, delta) => heard.push("text" in delta ? delta.text : delta.kind) },
    async () => {
      flood("first");
      vi.advanceTimersByTime(200);
      expect(heard).toEqual(told("first"));
      flood("second");
      emitPopularTaskDelta({ runId: "run", kind: "step", n: 1, phase: "start" });
      flood("last");
    },
  );
  expect(heard).toEqual([...told("first"), ...told("second"), "step", ...told("last")]);
  expect(vi.getTimerCount()).toBe(0);
});

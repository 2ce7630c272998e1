import { expect, it, vi } from "vitest";
import { PracticeDesktop } from "../../../../../../dev/practice/desktop/PracticeDesktop.ts";
import { MouseTurn } from "../../../../engine/gates/MouseTurn.ts";
import { useDesktop } from "../../../../platform/desktop.ts";
import { runLaunchPms } from "./launch.ts";

vi.mock("electron", () => ({ app: { isPackaged: false } }));

it("takes the foreground from no run at work, and not at all for a chat that has gone", async () => {
  const practice = new PracticeDesktop();
  useDesktop(practice);
  practice.openSoftware("Open Dental");
  const inFront = () => practice.findWindow(practice.getForegroundWindow())?.exe;
  const launch = ({ signal: voided }: AbortController) =>
    runLaunchPms({}, { adapterId: "open-dental", asked: [], voided, onWrite() {}, onRunStart() {}, onRunEnd() {} });
  const run = new MouseTurn();
  await run.take();

  const [gone, waiting] = [new AbortController(), new AbortController()];
  const [first, second] = [launch(gone), launch(waiting)];
  gone.abort();
  await expect(first).rejects.toThrow("stopped before it began");
  expect(inFront()).toBeUndefined();
  run.free();
  expect([await second, inFront()]).toMatchObject([{ ok: true }, "opendental.exe"]);
});

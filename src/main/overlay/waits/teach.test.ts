import { expect, test, vi } from "vitest";
import { freshHome } from "../../../../test/support/freshHome.ts";
import { reportCuaRunFailure } from "../../watchtower/notices/reportRunFailure.ts";
import { broadcast } from "../../webApp/broadcast.ts";
import { requestTeach } from "./teach.ts";

vi.mock("electron", () => ({ app: { isPackaged: false }, BrowserWindow: { getAllWindows: () => [] } }));
vi.mock("../../webApp/broadcast.ts");

freshHome();

test("where no correction can take a failed run, the wish to teach it goes to the web app as its marked notice", async () => {
  expect(requestTeach()).toEqual({ ok: false });
  await reportCuaRunFailure({ runId: "run_1_a", taskId: "read-chart", pmsId: "dentrix", detail: "" });
  expect(requestTeach()).toEqual({ ok: true });
  expect(vi.mocked(broadcast).mock.lastCall?.[1]).toMatchObject({ runId: "run_1_a", userRequestedTeach: true });
});

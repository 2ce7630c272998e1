/*
 * Follows a wish to teach through its fallback to the web app, which needs both a remembered
 * failure and an open window.
 */
import { expect, test, vi } from "vitest";
import { freshHome } from "../../../../test/support/freshHome.ts";
import { reportCuaRunFailure } from "../../watchtower/notices/reportRunFailure.ts";
import { broadcast } from "../../webApp/broadcast.ts";
import { requestTeach } from "./teach.ts";

/**
 * Hoisted because `vi.mock` factories move above ordinary constants. The list is read on each
 * call, so the test can open a window later.
 */
const open = vi.hoisted(() => ({ windows: [] as object[] }));
vi.mock("electron", () => ({ app: { isPackaged: false }, BrowserWindow: { getAllWindows: () => open.windows } }));
vi.mock("../../webApp/broadcast.ts");

freshHome();

test("where no correction can take a failed run, the wish to teach it goes to the web app, if that is open", async () => {
  // No run has failed yet, so there is nothing to send.
  expect(requestTeach()).toEqual({ ok: false });
  await reportCuaRunFailure({ runId: "run_1_a", taskId: "read-chart", pmsId: "dentrix", detail: "" });
  // The failure is now remembered, but no window is open to receive it.
  expect(requestTeach()).toEqual({ ok: false });
  const webApp = { getURL: () => "https://app.corvane.example/", isCrashed: () => false };
  open.windows = [{ isDestroyed: () => false, webContents: webApp }];
  expect(requestTeach()).toEqual({ ok: true });
  expect(vi.mocked(broadcast).mock.lastCall?.[1]).toMatchObject({ runId: "run_1_a", userRequestedTeach: true });
});

import { existsSync, readFileSync, statfsSync, truncateSync, writeFileSync } from "node:fs";
import { app } from "electron";
import { expect, test, vi } from "vitest";
import { PATIENCE_MS } from "../../../../test/patience.ts";
import { freshHome } from "../../../../test/support/freshHome.ts";
import { setAppUpdatePollHours } from "../program/appUpdates.ts";
import { appUpdatePath } from "./folder.ts";
import { hasRoomFor, quitToInstall } from "./quitToInstall.ts";

const inHome = freshHome();

test("the program quits only for an installer that has started, and keeps its poll interval to itself", async () => {
  const quit = vi.spyOn(app, "quit").mockReturnValue();
  const [installer, said] = [inHome("Setup.exe"), inHome("said")];
  expect(await quitToInstall("night", installer)).toBe("not_started");
  const script = `#!/bin/sh\necho "hours=$CORVANE_APP_UPDATE_CHECK_HOURS." > ${said}\n`;
  writeFileSync(installer, script, { mode: 0o700 });
  expect(await quitToInstall("repair", installer, () => "a call")).toBe("a call");
  await new Promise(setImmediate);
  expect([quit.mock.calls.length, existsSync(said)]).toEqual([0, false]);
  expect(existsSync(appUpdatePath("relaunch.json"))).toBe(false);

  expect(setAppUpdatePollHours(0.05)).toBe(0.1);
  expect(await quitToInstall("night", installer)).toBe(null);
  await vi.waitFor(
    () => expect([readFileSync(said, "utf8"), quit.mock.calls.length]).toEqual(["hours=.\n", 1]),
    PATIENCE_MS,
  );
});

test("an installer needs four times its size on the program's disk, where that can be read", () => {
  const installer = inHome("Setup.exe");
  writeFileSync(installer, "");
  const { bavail, bsize } = statfsSync(inHome());
  const fits = (partOfRoom: number, resourcesPath = inHome()) => {
    truncateSync(installer, Math.floor(bavail * bsize * partOfRoom));
    Object.assign(process, { resourcesPath });
    return hasRoomFor(installer);
  };
  expect([fits(0.2), fits(0.3), fits(0.3, inHome("gone"))]).toEqual([true, false, true]);
});

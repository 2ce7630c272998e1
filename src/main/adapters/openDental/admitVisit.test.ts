import { expect, it, vi } from "vitest";
import type { DatabaseLogin } from "../../../../dev/practice/database/server.ts";
import { testPractice } from "../../../../dev/practice/database/testPractice.ts";
import { freshHome } from "../../../../test/support/freshHome.ts";
import type { OdontogramPayload } from "../../../shared/records/writes.ts";

vi.mock("electron", () => ({}));

freshHome();

/** A Tarnel that has just started, with that login saved. */
async function tarnel(login: DatabaseLogin) {
  vi.resetModules();
  const { deleteCredentials, setCredentials } = await import("../connection/credentials.ts");
  setCredentials("open-dental", login);
  const { admitVisit } = await import("./admitVisit.ts");
  const { openDental } = await import("../registry.ts");
  return { admitVisit, end: () => openDental.disconnect(), forgetLogin: () => deleteCredentials("open-dental") };
}

const source = (sessionId?: string) => ({ source: { adapterId: "open-dental", sessionId } as const });
const note = { encounterDate: "2033-05-02", body: "Tooth 26", ...source("s1") };
const chart: OdontogramPayload = { encounterDate: "2033-05-02", notation: "FDI", data: "{}", ...source("s1") };

it("a visit that went to the database is never typed on screen as well, also by the next Tarnel", async () => {
  const login = await testPractice();
  const first = await tarnel(login);
  const sent = [note, { ...note, ...source() }, { ...chart, ...source("s2") }];
  for (const visit of [...sent, { ...chart, previewOnly: true }]) {
    expect(await first.admitVisit("101", visit)).toBe(null);
  }
  await first.end();

  const pushAgain = { lane: "direct-db", error: expect.stringContaining("Push it again") };
  const onScreen = { lane: "cua", error: expect.stringContaining("must go through the on-screen agent") };
  const away = await tarnel({ ...login, port: 1 });
  for (const visit of [...sent, { ...note, body: "Tooth 36" }]) {
    expect(await away.admitVisit("101", visit)).toEqual(pushAgain);
  }
  expect(await away.admitVisit("101", chart)).toEqual(onScreen);
  expect(await away.admitVisit("102", note)).toEqual(onScreen);

  away.forgetLogin();
  expect(await away.admitVisit("101", note)).toEqual(onScreen);
});

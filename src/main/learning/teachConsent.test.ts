import { readFileSync, writeFileSync } from "node:fs";
import { expect, test } from "vitest";
import { whileUnreadable, whileUnwritable } from "../../../test/support/fileTrouble.ts";
import { freshHome } from "../../../test/support/freshHome.ts";
import { saveSettings } from "../base/settings.ts";
import { TOS_CONSENT_VERSION } from "../watchtower/consentGates.ts";
import { syncTeachConsentWithSettings } from "./teachConsent.ts";

const inHome = freshHome();

test("the file follows the switch, and is otherwise left as it is", () => {
  const file = inHome("teach-consent.json");
  const granted = { version: 1, enabled: true, granted_by: TOS_CONSENT_VERSION, granted_at: "long ago" };
  const mirrorOver = (record: object) => {
    writeFileSync(file, JSON.stringify(record));
    syncTeachConsentWithSettings();
    return JSON.parse(readFileSync(file, "utf8"));
  };
  saveSettings({ teach: { enabled: true } });
  expect(mirrorOver(granted)).toEqual(granted);
  for (const odd of [{ version: "1" }, { enabled: false }, { granted_by: "older terms" }]) {
    expect(mirrorOver({ ...granted, ...odd })).toEqual({ ...granted, granted_at: expect.stringMatching(/Z$/) });
  }

  whileUnreadable(inHome("Corvane Tarnel", "settings.json"), () => expect(mirrorOver(granted)).toEqual(granted));
  saveSettings({ teach: { enabled: false } });
  whileUnwritable(file, () => expect(mirrorOver(granted)).toEqual(granted));
  expect(mirrorOver(granted).enabled).toBe(false);
});

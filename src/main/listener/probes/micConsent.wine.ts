import assert from "node:assert/strict";
import { spawnSync } from "node:child_process";
import { test } from "node:test";
import { exePathToConsentKey, MIC_CONSENT_KEY, probeMicConsent } from "./micConsent.ts";

const reg = (...words: string[]) => spawnSync("reg.exe", [...words, "/f"], { stdio: "ignore" });

function note(program: string, name: "LastUsedTimeStart" | "LastUsedTimeStop", minutesAgo: number | null): void {
  const time = minutesAgo === null ? 0n : BigInt(Date.now() - minutesAgo * 60_000 + 11_644_473_600_000) * 10_000n;
  reg("add", `${MIC_CONSENT_KEY}\\${program}`, "/v", name, "/t", "REG_QWORD", "/d", String(time));
}

test("the consent store is read from the real registry", (t) => {
  reg("delete", MIC_CONSENT_KEY);
  t.after(() => reg("delete", MIC_CONSENT_KEY));
  assert.deepEqual(probeMicConsent(), { busyElsewhere: false, accessDenied: false, apps: [] });

  const phone = "NonPackaged\\C:#Clinique Lévesque#Téléphone.exe";
  note(phone, "LastUsedTimeStart", 2);
  note(phone, "LastUsedTimeStop", null);
  note("NonPackaged\\C:#Old#Crashed.exe", "LastUsedTimeStart", 13 * 60);
  note(`NonPackaged\\${exePathToConsentKey(process.execPath)}`, "LastUsedTimeStart", 1);
  assert.deepEqual(probeMicConsent(), { busyElsewhere: true, accessDenied: false, apps: ["Téléphone.exe"] });

  note(phone, "LastUsedTimeStop", 1);
  reg("add", `${MIC_CONSENT_KEY}\\NonPackaged`, "/v", "Value", "/d", "Deny");
  assert.deepEqual(probeMicConsent(), { busyElsewhere: false, accessDenied: true, apps: [] });
});

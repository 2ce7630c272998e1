import { mkdirSync } from "node:fs";
import { homedir } from "node:os";
import { join } from "node:path";
import type { BuildSettings } from "../../src/main/base/buildSettings.ts";
import { PRACTICE_HOME_VARIABLE } from "./engine/traces/audit.ts";
import type { PracticeWebApp } from "./webApp/server.ts";

/** What a developer's own environment may hold that leads to the real world. */
export const OUTSIDE_VARIABLES = [
  "ANTHROPIC_API_KEY",
  "DEEPGRAM_API_KEY",
  "TWILIO_ACCOUNT_SID",
  "TWILIO_AUTH_TOKEN",
  "TWILIO_FROM_NUMBER",
  "CORVANE_CUA_LANE_URL",
  "CORVANE_APP_UPDATE_URL",
  "CORVANE_CUA_UPDATE_URL",
];

/** Laid over the developer's environment, this points Tarnel at the practice and at nothing else. */
export function pointedAt(webApp: PracticeWebApp): NodeJS.ProcessEnv {
  return {
    ...Object.fromEntries(OUTSIDE_VARIABLES.map((name) => [name, undefined])),
    ...webApp.phones.account,
    TARNEL_TARGET_URL: webApp.origin,
    TARNEL_BUILD_SETTINGS: JSON.stringify(practiceSettings(webApp)),
  };
}

export function practiceSettings(webApp: PracticeWebApp): Partial<BuildSettings> {
  // "Find it for me" would else find the login of a real Open Dental on this computer.
  return { openDentalConfigPaths: [], ...webApp.buildSettings };
}

/**
 * Laid over the developer's environment, this gives Tarnel a home, a temporary folder and an engine of its own, by the
 * names of every system: it never meets the files of an installed one. Its credentials are the practice desktop's.
 */
export function livingIn(home: string, temporary: string): NodeJS.ProcessEnv {
  // Windows fails to name a person's folders unless they are there.
  for (const folder of [temporary, join(home, "AppData/Local"), join(home, "AppData/Roaming")]) {
    mkdirSync(folder, { recursive: true, mode: 0o700 });
  }
  const otherPlaces = Object.keys(process.env).filter((name) => /^CORVANE_.*_(DIR|FILE|HOME|PATH)$/.test(name));
  return {
    ...Object.fromEntries(otherPlaces.map((name) => [name, undefined])),
    CORVANE_CUA_HOME: join(home, "engine"),
    [PRACTICE_HOME_VARIABLE]: home,
    HOME: home,
    USERPROFILE: home,
    LOCALAPPDATA: home,
    APPDATA: join(home, "AppData/Roaming"),
    TMPDIR: temporary,
    TEMP: temporary,
    TMP: temporary,
    // The key to the person's display stays in their own home.
    XAUTHORITY: process.env.XAUTHORITY ?? join(homedir(), ".Xauthority"),
  };
}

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
    TARNEL_TARGET_URL: webApp.origin,
    TARNEL_BUILD_SETTINGS: JSON.stringify(webApp.buildSettings),
  };
}

import { join } from "node:path";
import { app } from "electron";
import { buildSettings } from "../../base/buildSettings.ts";
import { chartsTempDir, discardFiles } from "../../base/files/folders.ts";
import { writeForNow } from "../../base/files/wholeFile.ts";
import { log, messageOf } from "../../base/log.ts";
import { getSettings } from "../../base/settings.ts";
import { every } from "../../base/time/timing.ts";
import { getAppJwt } from "../../webApp/appJwt.ts";
import { appTargetBase } from "../../webApp/origin.ts";
import { loadAnthropicApiKey } from "../process/apiKey.ts";

/** The engine's way to its language model: a place that relays its calls, and the web app's token in a private file. */
interface CloudLane {
  env: Record<string, string>;
  /** Deletes the token. */
  close(): void;
}

/** The token may expire during a run; the engine reads the file anew for each call. */
const TOKEN_REFRESH_MS = 30_000;

let opened = 0;

/** Closed when a local key makes it needless, and when nobody is signed in. */
export async function openCloudLane(): Promise<CloudLane> {
  const token = loadAnthropicApiKey() ? null : await getAppJwt();
  if (!token) return { env: {}, close: () => {} };

  opened += 1;
  const file = join(chartsTempDir(), `corvane_lane_${process.pid}_${opened}.token`);
  let written: string | null = null;
  const write = (next: string | null) => {
    if (!next || next === written) return;
    try {
      writeForNow(file, next);
      written = next;
    } catch (error) {
      log("cua-lane", `token not written: ${messageOf(error)}`);
    }
  };
  let closed = false;
  const base = laneBase();
  const stop = every(TOKEN_REFRESH_MS, async () => {
    const next = await getAppJwt();
    // After a switch of the web app the engine still calls the place that it was told, which knows only the old token.
    if (!closed && laneBase() === base) write(next);
  });
  write(token);
  return {
    env: { CORVANE_CUA_LANE_URL: base, CORVANE_CUA_LANE_TOKEN_FILE: file },
    close() {
      closed = true;
      stop();
      discardFiles(file);
    },
  };
}

function laneBase(): string {
  if (process.env.CORVANE_CUA_LANE_URL) return process.env.CORVANE_CUA_LANE_URL.replace(/\/+$/, "");
  const isProduction = app.isPackaged && getSettings().appTarget !== "staging";
  return isProduction ? buildSettings.engineLaneOrigin : appTargetBase();
}

import { type Settings, SettingsSchema } from "../../shared/settings.ts";
import { userDataPath } from "./files/folders.ts";
import { jsonFile } from "./files/jsonFile.ts";
import { log, messageOf } from "./log.ts";

const file = jsonFile<Settings>(() => userDataPath("settings.json"), {
  schema: { parse: (stored) => remember(SettingsSchema.parse(stored)) },
  fallback: (unusable) => (unusable ? lastKnown(unusable) : {}),
});

/** Holds while the file can't be used and wasn't read before. Nobody knows then what the clinic allows. */
const NOTHING_KNOWN = offUnlessOn({});
/** As last read or saved. */
let known = NOTHING_KNOWN;
let troubleTold = false;

/** The settings as they stand now. Callers ask at every use and keep no copy. */
export function getSettings(): Settings {
  return file.read();
}

/** False while the file can't be used and wasn't read before. */
export function settingsAreKnown(): boolean {
  return getSettings() !== NOTHING_KNOWN;
}

/** Each top-level key of the patch replaces that key of the stored settings as a whole. */
export function saveSettings(patch: Settings): Settings {
  const saved = file.update((stored) => {
    const settings = { ...stored, ...patch };
    return stored === NOTHING_KNOWN ? offUnlessOn(settings) : settings;
  });
  return remember(saved);
}

/** Whether remote support sees the agent's cards in screen captures. */
export function remoteSupportShowsAgentCard(): boolean {
  return getSettings().appearance?.remoteSupportShowsAgentCard === true;
}

function remember(settings: Settings): Settings {
  known = settings;
  troubleTold = false;
  return settings;
}

function lastKnown(trouble: unknown): Settings {
  if (!troubleTold) {
    const copy = "before it is replaced, it is copied to settings.json.damaged";
    log("settings", `settings.json can't be used; ${copy}: ${messageOf(trouble)}`);
  }
  troubleTold = true;
  return known;
}

/** The switches that are on by default, and by which a clinic may have said no. */
function offUnlessOn(settings: Settings): Settings {
  const { roomListener, watchtower, directDb } = settings;
  return {
    ...settings,
    roomListener: { ...roomListener, enabled: roomListener?.enabled === true },
    watchtower: {
      ...watchtower,
      telemetry: watchtower?.telemetry === true,
      diagnosticRecordings: watchtower?.diagnosticRecordings === true,
    },
    directDb: { ...directDb, writesAllowed: directDb?.writesAllowed === true },
  };
}

import { type Settings, SettingsSchema } from "../../shared/settings.ts";
import { userDataPath } from "./files/folders.ts";
import { jsonFile } from "./files/jsonFile.ts";

const file = jsonFile<Settings>(() => userDataPath("settings.json"), { schema: SettingsSchema, fallback: () => ({}) });

/** The settings as they stand now. Callers ask at every use and keep no copy. */
export function getSettings(): Settings {
  return file.read();
}

/** False while the file is damaged or held by another program: `getSettings` then gives the defaults. */
export function settingsAreReadable(): boolean {
  return file.isReadable();
}

/** Each top-level key of the patch replaces that key of the stored settings as a whole. */
export function saveSettings(patch: Settings): Settings {
  return file.update((stored) => ({ ...stored, ...patch }));
}

/** Whether remote support sees the agent's cards in screen captures. */
export function remoteSupportShowsAgentCard(): boolean {
  return getSettings().appearance?.remoteSupportShowsAgentCard === true;
}

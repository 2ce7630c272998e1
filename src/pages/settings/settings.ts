import { byId, reasonOf } from "../shared/page.ts";
import { connectDatabaseForm } from "./database.ts";
import { showMicrophoneStatus } from "./microphone.ts";

const tarnel = window.corvaneTarnel;
const switches = document.querySelectorAll<HTMLInputElement>("input[data-setting]");

void showSettings();
connectDatabaseForm();
showMicrophoneStatus();
for (const input of switches) input.addEventListener("change", () => void save(input));

/** A switch names its setting as "key" or "block.key", and what it stores when that isn't a plain yes or no. */
async function showSettings(): Promise<void> {
  const settings: Record<string, unknown> = await tarnel.getSettings();
  for (const input of switches) {
    const { setting = "", on, off, default: unset } = input.dataset;
    const [key = "", inner] = setting.split(".");
    const value = inner ? (settings[key] as Record<string, unknown> | undefined)?.[inner] : settings[key];
    input.checked = unset === "on" ? value !== (off ?? false) : value === (on ?? true);
  }
}

/** A block is saved whole, so it is read again first: another window may have changed its other keys. */
async function save(input: HTMLInputElement): Promise<void> {
  const { setting = "", on, off } = input.dataset;
  const [key = "", inner] = setting.split(".");
  const value = input.checked ? (on ?? true) : (off ?? false);
  try {
    const settings: Record<string, unknown> = await tarnel.getSettings();
    const block = settings[key] as Record<string, unknown> | undefined;
    await tarnel.saveSettings({ [key]: inner ? { ...block, [inner]: value } : value });
    byId("saved").textContent = "Saved";
  } catch (error) {
    input.checked = !input.checked;
    byId("saved").textContent = `Not saved: ${reasonOf(error)}`;
  }
}

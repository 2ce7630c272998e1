// The workstation's microphone is Chromium's fake one, never the computer's own.
import { join } from "node:path";
import type { Page } from "../chromium/Page.ts";
import { ruleMicrophone } from "../page/microphoneRules.ts";

const PLUG_EVENT = "standInMicrophone";

const pages = new Set<Page>();
let plugged = true;

/**
 * It plays a file that isn't there, and so is silent, unless the program's own switches name another one. Without a
 * fake prompt, the Chromium that has no windows refuses every page.
 */
export function microphoneSwitches(profile: string): string[] {
  return [
    "--use-fake-device-for-media-stream",
    "--use-fake-ui-for-media-stream",
    `--use-file-for-fake-audio-capture=${join(profile, "silence.wav")}`,
  ];
}

/** Answers how to let the page go. */
export function offerMicrophone(page: Page): () => void {
  page.tell("Page.addScriptToEvaluateOnNewDocument", { source: `(${ruleMicrophone})("${PLUG_EVENT}");` });
  pages.add(page);
  if (!plugged) tellPlug(page);
  return () => pages.delete(page);
}

/** Pulls it out, which ends every capture, or puts it back. */
export function plugMicrophone(isIn: boolean): void {
  plugged = isIn;
  for (const page of pages) tellPlug(page);
}

/** Tells the document that the page shows, and those that it will show. */
function tellPlug(page: Page): void {
  const source = `dispatchEvent(new CustomEvent("${PLUG_EVENT}", { detail: ${plugged} }));`;
  page.tell("Page.addScriptToEvaluateOnNewDocument", { source });
  page.tell("Runtime.evaluate", { expression: source, silent: true });
}

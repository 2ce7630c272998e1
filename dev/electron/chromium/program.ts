import { existsSync } from "node:fs";
import { delimiter, join } from "node:path";

/** Whether there is a screen to open real windows on. Tests never use it. */
export const haveDisplay = Boolean(process.env.DISPLAY) && !process.env.VITEST;

/** The one without windows starts in less than half the time. */
const PROGRAMS = [
  ...(haveDisplay ? [] : ["chromium-headless-shell"]),
  "chromium",
  "chromium-browser",
  "google-chrome",
  "google-chrome-stable",
];

/** Chromium on this computer. */
export function findProgram(): string {
  const folders = (process.env.PATH ?? "").split(delimiter);
  const places = PROGRAMS.flatMap((name) => folders.map((folder) => join(folder, name)));
  const found = places.find((path) => existsSync(path));
  if (!found) throw new Error("Chromium isn't installed. On Debian: apt-get install chromium");
  return found;
}

/** Parts of Chromium's own window that nobody sees here. Their pages took half of the time that a start needs. */
const UNSEEN = [
  "WebUIOmniboxPopup",
  "WebUIOmniboxAimPopup",
  "WebUIOmniboxFullPopup",
  "PreloadTopChromeWebUI",
  "SpareRendererForSitePerProcess",
  "MediaRouter",
  "Translate",
];

export const COMMON_ARGUMENTS = [
  "--no-first-run",
  "--no-default-browser-check",
  "--disable-background-networking",
  "--disable-component-update",
  "--disable-sync",
  "--disable-extensions",
  "--disable-popup-blocking",
  // Our own pages have a public address here, from which Chromium would open no socket to this computer.
  `--disable-features=${UNSEEN},LocalNetworkAccessChecks`,
  "--disable-backgrounding-occluded-windows",
  "--disable-renderer-backgrounding",
  "--disable-background-timer-throttling",
  "--password-store=basic",
  ...(process.getuid?.() === 0 ? ["--no-sandbox", "--test-type"] : []),
];

/** For the one that the program works, and not for the starts that only hand it a window. */
export const LEADING_ARGUMENTS = [
  "--remote-debugging-pipe",
  "--remote-debugging-port=0",
  "--no-startup-window",
  ...(haveDisplay ? [] : ["--headless", "--disable-gpu", "--disable-software-rasterizer"]),
];

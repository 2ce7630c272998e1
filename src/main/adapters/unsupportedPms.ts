// Practice softwares that Tarnel knows and doesn't serve: a person who has one open learns why nothing was found.
import type { UnsupportedPmsHint } from "../../shared/channels/clinic/adapters.ts";
import { matchesHostPattern } from "../engine/handOff/browserTabs.ts";
import { enumerateChromiumBrowserWindows } from "../platform/browsers.ts";
import { desktop } from "../platform/desktop.ts";
import { WEB_PMS_HOSTS } from "./webHosts.ts";

const HINT_MEMO_TTL_MS = 30_000;

const UNSUPPORTED_DESKTOP_PMS_HINTS = [
  { label: "SoftDent", exeNames: ["SoftDent"] },
  { label: "Paradigm", exeNames: ["Paradigm"] },
  { label: "Power Practice", exeNames: ["PowerPractice"] },
  { label: "DentiMax", exeNames: ["DentiMax"] },
  { label: "Progident", exeNames: ["Progident"] },
];

const UNSUPPORTED_WEB_PMS_HINTS = [
  { label: "Curve Dental", hostPatterns: [WEB_PMS_HOSTS.curveHero, WEB_PMS_HOSTS.curveDental] },
  { label: "Denticon", hostPatterns: [WEB_PMS_HOSTS.denticon] },
  { label: "tab32", hostPatterns: [WEB_PMS_HOSTS.tab32] },
  { label: "Dentrix Ascend", hostPatterns: [WEB_PMS_HOSTS.dentrixAscend] },
  { label: "iDentalSoft", hostPatterns: [WEB_PMS_HOSTS.iDentalSoft] },
];

/** The last probe; one that is still under way has no end yet. */
let memo: { hints: Promise<UnsupportedPmsHint[]>; goodUntilMs: number } | null = null;

/** Programs first, then browser tabs. Never rejects. */
export function probeUnsupportedPmsHints(): Promise<UnsupportedPmsHint[]> {
  if (memo && Date.now() < memo.goodUntilMs) return memo.hints;
  const probe = {
    goodUntilMs: Number.POSITIVE_INFINITY,
    hints: findHints()
      .catch(() => [])
      .finally(() => {
        probe.goodUntilMs = Date.now() + HINT_MEMO_TTL_MS;
      }),
  };
  memo = probe;
  return probe.hints;
}

export function resetUnsupportedPmsHintMemo(): void {
  memo = null;
}

async function findHints(): Promise<UnsupportedPmsHint[]> {
  const running = (desktop().processes() ?? []).map(({ exe }) => exe.replace(/\.exe$/i, ""));
  return [...matchDesktopHints(running), ...matchWebHints(await enumerateChromiumBrowserWindows())];
}

function matchDesktopHints(runningExeNames: string[]): UnsupportedPmsHint[] {
  const running = new Set(runningExeNames.map((name) => name.trim().toLowerCase()));
  return UNSUPPORTED_DESKTOP_PMS_HINTS.filter(({ exeNames }) =>
    exeNames.some((name) => running.has(name.toLowerCase())),
  ).map(({ label }) => ({ label, via: "process" }));
}

function matchWebHints(windows: { urls: string[] }[]): UnsupportedPmsHint[] {
  const urls = windows.flatMap((window) => window.urls);
  return UNSUPPORTED_WEB_PMS_HINTS.filter(({ hostPatterns }) =>
    hostPatterns.some((host) => urls.some((url) => matchesHostPattern(url, host))),
  ).map(({ label }) => ({ label, via: "browser-tab" }));
}

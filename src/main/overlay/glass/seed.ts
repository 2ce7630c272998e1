// The glass seed: one small picture of the practice software, taken while a new overlay is still hidden, so that its
// glass isn't empty until the engine has looked.
import { type BrowserWindow, screen } from "electron";
import { IPC } from "../../../shared/channels/index.ts";
import {
  CHROME_FLOOR_ISLAND,
  CHROME_FLOOR_TAB,
  maxLineWidth,
  overlap,
  type Rect,
} from "../../../shared/chrome/chromeGeometry.ts";
import { log } from "../../base/log.ts";
import { peekRunFocusTargets } from "../../engine/handOff/focusTargets.ts";
import { CHROMIUM_BROWSER_EXES } from "../../platform/browsers.ts";
import { foregroundOwner } from "../../platform/foreground.ts";
import { sendWhenLoaded } from "../../webApp/broadcast.ts";
import { windowOf } from "../../webApp/windows.ts";
import { liveOverlayWindow, overlayIsAgentChrome } from "../current.ts";
import { noteHudBlankFrames } from "../trace/hudDiagnostics.ts";
import { exeName } from "../window/decisionKeyboard.ts";
import { overlayRevealPending } from "../window/reveal.ts";
import { latestEngineFrameRect, notePageHoldsFrame } from "./engineFrames.ts";
import { grabDisplay, jpegDataUrl, nativeImageLooksBlank } from "./pictures.ts";

const GLASS_SEED_SETTLE_MS = 320;
const GLASS_SEED_MAX_SIDE = 640;
/**
 * An attempt that had to wait is repeated at this interval, until GLASS_SEED_REARM_MS after the
 * opening.
 */
const GLASS_SEED_POLL_MS = 100;
const GLASS_SEED_REARM_MS = 3000;
const GLASS_SEED_FRONT_SETTLE_MS = 100;
const GLASS_SEED_SKIRT_PX = 120;

/** A browser in front may show anything, whichever of its tabs holds the practice software. */
const GLASS_SEED_BROWSER_EXES = [
  ...CHROMIUM_BROWSER_EXES,
  ..."firefox iexplore microsoftedge waterfox librewolf floorp palemoon seamonkey thorium".split(" "),
];

/**
 * Reasons to try again later. Those of NoPicture end the seed at once.
 */
type Wait = "not-pms" | "settling" | "pointer";
type NoPicture = "no-screen" | "blank" | "grab-failed";
type Outcome = Wait | NoPicture | "sent" | "late-ok" | "shown" | "frame" | "late" | "no-run";
type Picture = { dataUrl: string; rect: Rect };

interface Seed {
  window: BrowserWindow;
  timer?: NodeJS.Timeout;
  openedAtMs: number;
  /** Null until an attempt had to wait. */
  waitingFor: Wait | null;
  /**
   * Since when attempts have found the practice software in front without a break; null again as
   * soon as one finds something else there.
   */
  pmsFrontSinceMs: number | null;
}

/**
 * At most one seed is under way. The object itself is its identity: an attempt that finds another
 * one here, or null, has been overtaken.
 */
let pending: Seed | null = null;

export function armGlassSeed(window: BrowserWindow): void {
  cancelGlassSeed();
  pending = { window, openedAtMs: Date.now(), waitingFor: null, pmsFrontSinceMs: null };
  pending.timer = setTimeout(attempt, GLASS_SEED_SETTLE_MS, pending).unref();
}

export function cancelGlassSeed(): void {
  clearTimeout(pending?.timer);
  pending = null;
}

/** Whether the window's page is to wait for the seed before it says that it has painted. */
export function glassSeedAwaited(window: BrowserWindow): boolean {
  return pending?.window === window && overlayRevealPending();
}

/**
 * Ends the pending seed once; later calls do nothing. The page is told even when there is no
 * picture, so long as the window is still hidden and waiting, so that it needn't go on waiting for
 * one.
 */
export function finishGlassSeed(outcome: Outcome, picture?: Picture, grabMs?: number): void {
  if (!pending) return;
  const { window, openedAtMs } = pending;
  const pageWaits = isHiddenAndWaiting(window);
  cancelGlassSeed();
  const grab = grabMs === undefined ? "" : `, grab ${grabMs} ms`;
  log(
    "overlay",
    `glass seed ${picture ? outcome : `none (${outcome})`} ${Date.now() - openedAtMs} ms after it opened${grab}`,
  );
  if (!pageWaits) return;
  if (picture) notePageHoldsFrame();
  sendWhenLoaded(
    window,
    IPC.EVENT_AUTOMATION_LIVE_BACKDROP,
    picture ? { ...picture, seq: -1, seed: true } : { seed: true, none: true },
  );
}

async function attempt(seed: Seed): Promise<void> {
  const { window } = seed;
  // The window was shown or replaced in the meantime. The log then names what the seed was last
  // waiting for, if anything.
  if (!isHiddenAndWaiting(window)) return finishGlassSeed(seed.waitingFor ?? "shown");
  if (latestEngineFrameRect()) return finishGlassSeed("frame");
  const obstacle = obstacleTo(seed);
  if (obstacle) return wait(seed, obstacle);

  const startedAtMs = Date.now();
  const picture = await grab(window).catch(() => "grab-failed" as const);
  const grabMs = Date.now() - startedAtMs;
  // During the grab the seed may have been cancelled or replaced, and then it must not finish its
  // successor. The conditions are checked again below for the same reason: if another program has
  // come forward, the picture may show that one and is thrown away.
  if (pending !== seed) return;
  if (typeof picture === "string") finishGlassSeed(picture, undefined, grabMs);
  else if (!isHiddenAndWaiting(window)) finishGlassSeed("late", undefined, grabMs);
  else if (latestEngineFrameRect()) finishGlassSeed("frame", undefined, grabMs);
  else if (!glassSeedFrontIsPms()) wait(seed, "not-pms");
  else finishGlassSeed(seed.waitingFor ? "late-ok" : "sent", picture, grabMs);
}

function obstacleTo(seed: Seed): Wait | null {
  if (!glassSeedFrontIsPms()) return "not-pms";
  // Keeps the time of the first sighting; later attempts measure from it.
  seed.pmsFrontSinceMs ??= Date.now();
  // A window that has only just come forward may not be drawn yet.
  if (seed.waitingFor && Date.now() - seed.pmsFrontSinceMs < GLASS_SEED_FRONT_SETTLE_MS) return "settling";
  const pointer = windowOf("pointer");
  // A visible pointer window delays the seed only where it overlaps the surroundings of the island
  // or the tab.
  const inTheWay =
    pointer?.isVisible() &&
    glassSeedAreas(seed.window.getBounds()).some((area) => overlap(area, pointer.getBounds()) > 0);
  return inTheWay ? "pointer" : null;
}

function wait(seed: Seed, reason: Wait): void {
  seed.waitingFor = reason;
  if (reason === "not-pms") seed.pmsFrontSinceMs = null;
  // Gives up when the next attempt would start later than 3000 ms after the opening. At 2900 ms
  // one more is planned; at 2920 ms none is.
  if (Date.now() - seed.openedAtMs + GLASS_SEED_POLL_MS > GLASS_SEED_REARM_MS) finishGlassSeed(reason);
  else seed.timer = setTimeout(attempt, GLASS_SEED_POLL_MS, seed).unref();
}

async function grab(window: BrowserWindow): Promise<Picture | NoPicture> {
  const at = window.getBounds();
  const display = screen.getDisplayMatching(at);
  const { x, y, width, height } = display.bounds;
  // Scales both sides by the same factor and never enlarges: 1920 by 1080 becomes 640 by 360. No
  // side falls below one pixel.
  const reduced = (side: number) =>
    Math.max(1, Math.round(side * Math.min(1, GLASS_SEED_MAX_SIDE / Math.max(width, height))));
  const image = await grabDisplay(display, { width: reduced(width), height: reduced(height) });
  if (!image) return "no-screen";
  if (!nativeImageLooksBlank(image)) {
    // The small picture stands for the whole display, placed relative to the window. For a window
    // at x 300 on a display that starts at 0, the left edge is -300.
    return { dataUrl: jpegDataUrl(image.toJPEG(70)), rect: { x: x - at.x, y: y - at.y, width, height } };
  }
  noteHudBlankFrames("seed");
  return "blank";
}

function isHiddenAndWaiting(window: BrowserWindow): boolean {
  return liveOverlayWindow() === window && overlayRevealPending() && !window.isVisible() && overlayIsAgentChrome();
}

/**
 * The process in front must be a focus target of the run, and neither this app nor a browser. An
 * owner without a known program counts as a no.
 */
function glassSeedFrontIsPms(): boolean {
  const front = foregroundOwner();
  if (!front?.exe || front.pid === process.pid) return false;
  return peekRunFocusTargets().pids.includes(front.pid) && !GLASS_SEED_BROWSER_EXES.includes(exeName(front.exe));
}

/** Where on the screen the seed will be seen: around the island and the tab. */
function glassSeedAreas({ x, y, width, height }: Rect): Rect[] {
  // A face 300 wide in a window of 1920 gets 120 on either side, so 540 in all, starting 690 from
  // the left. In depth the margin is added only towards the middle of the window, and neither side
  // outgrows the window.
  const centred = (faceWidth: number, depth: number, edge: "top" | "bottom") => {
    const size = {
      width: Math.min(width, faceWidth + 2 * GLASS_SEED_SKIRT_PX),
      height: Math.min(height, depth + GLASS_SEED_SKIRT_PX),
    };
    return { x: x + (width - size.width) / 2, y: edge === "top" ? y : y + height - size.height, ...size };
  };
  return [
    centred(CHROME_FLOOR_ISLAND.width, CHROME_FLOOR_ISLAND.height, "top"),
    centred(maxLineWidth(width) + CHROME_FLOOR_TAB.shoulders, CHROME_FLOOR_TAB.height, "bottom"),
  ];
}

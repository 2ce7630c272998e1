// A text from support, mostly a command for the person to run, and their reply. The program never runs it itself.

import { type BrowserWindow, clipboard, type Point, type Rectangle, screen } from "electron";
import { IPC } from "../../../shared/channels/index.ts";
import { despite } from "../../base/despite.ts";
import { at, every } from "../../base/time/timing.ts";
import { hasWebRendererUploadTarget } from "../../watchtower/bundles/handOver.ts";
import { noteSelfRefocus } from "../../webApp/presence.ts";
import { CARD_PAD_BOTTOM, CARD_PAD_SIDE, CARD_PAD_TOP, SideCard } from "./SideCard.ts";

const CARD_WIDTH = 440;
const CARD_HEIGHT = 600;
const FALLBACK_EXPIRY_MS = 15 * 60_000;
const REPLY_RAW_MAX_CHARS = 200_000;
const SENT_LINGER_MS = 1600;
const HIT_TEST_INTERVAL_MS = 120;

/** Exactly one of the two is called for every snippet. */
export interface SnippetHandlers {
  onReply(text: string): void;
  /** The card went without a reply. */
  onClose(): void;
}

let lastSnippet = "";
/** Until one of them was called. */
let pendingHandlers: SnippetHandlers | null = null;
let stopClosing: (() => void) | null = null;
let stopHitTest: (() => void) | null = null;
let cursorOverCard = false;

const card = new SideCard<{ snippet: string }>({
  role: "snippet",
  page: "snippet",
  title: "Corvane — Support message",
  size: { width: CARD_WIDTH, height: CARD_HEIGHT },
  channel: IPC.EVENT_SHOW_SNIPPET,
  hasPointer: () => cursorOverCard,
  onClosed: destroySnippetOverlay,
});

/** Shows the text in place of an earlier one, until it is answered, dismissed or has expired. */
export function openSnippetOverlay(snippet: string, expiresAtMs: number | null, handlers?: SnippetHandlers): void {
  tell(() => takeHandlers()?.onClose());
  pendingHandlers = handlers ?? null;
  lastSnippet = snippet;
  card.show({ snippet });
  stopHitTest ??= every(HIT_TEST_INTERVAL_MS, hitTest);
  const expires = expiresAtMs !== null && Number.isFinite(expiresAtMs) && expiresAtMs > Date.now();
  closeAt(expires ? expiresAtMs : Date.now() + FALLBACK_EXPIRY_MS);
}

export function destroySnippetOverlay(): void {
  stopClosing?.();
  stopHitTest?.();
  stopHitTest = null;
  cursorOverCard = false;
  lastSnippet = "";
  const handlers = takeHandlers();
  card.close();
  tell(() => handlers?.onClose());
}

export function copySnippet(): Promise<void> {
  return clipboard.writeText(lastSnippet);
}

export async function pasteSnippetReply(): Promise<string> {
  return (await clipboard.readText()).slice(0, REPLY_RAW_MAX_CHARS);
}

/** Whether the reply went to somebody. The web app's page is its only road to support. */
export function sendSnippetReply(raw: string): boolean {
  const text = raw.slice(0, REPLY_RAW_MAX_CHARS).trim();
  if (!text || !pendingHandlers || !hasWebRendererUploadTarget()) return false;
  closeAt(Date.now() + SENT_LINGER_MS);
  tell(() => takeHandlers()?.onReply(text));
  return true;
}

/** The card has the keyboard only while the person writes in its reply box. */
export function focusSnippetReply(focus: boolean): void {
  const { window } = card;
  if (!window || (!focus && !window.isFocusable())) return;
  window.setFocusable(focus);
  // Windows lists a window that can be focused.
  window.setSkipTaskbar(true);
  if (!focus) return;
  window.focus();
  noteSelfRefocus();
}

export const isSnippetWindow = (window: BrowserWindow) => window === card.window;
export const getSnippetWindowForShield = () => card.window;
export const setSnippetMouseInteractive = (interactive: boolean) => card.setHovered(interactive);
export const setSnippetClickThroughLock = (locked: boolean) => card.setClickThroughLock(locked);
export const setSnippetCaptureShield = (held: boolean) => card.setShieldHeld(held);
export const startSnippetDrag = () => card.startDrag();
export const endSnippetDrag = () => card.endDrag();

export function pointIsOnCard({ x, y, width, height }: Rectangle, point: Point): boolean {
  const across = point.x >= x + CARD_PAD_SIDE && point.x <= x + width - CARD_PAD_SIDE;
  return across && point.y >= y + CARD_PAD_TOP && point.y <= y + height - CARD_PAD_BOTTOM;
}

/** The page hears nothing of a pointer that rests where the card comes up, or that a remote session has put there. */
function hitTest(): void {
  if (!card.window || card.dragging) return;
  const over = pointIsOnCard(card.window.getBounds(), screen.getCursorScreenPoint());
  if (over === cursorOverCard) return;
  cursorOverCard = over;
  card.applyMouse();
}

function closeAt(timeMs: number): void {
  stopClosing?.();
  stopClosing = at(timeMs, destroySnippetOverlay);
}

function takeHandlers(): SnippetHandlers | null {
  const handlers = pendingHandlers;
  pendingHandlers = null;
  return handlers;
}

function tell(call: () => void): void {
  despite("snippet", "the command's handler threw", call);
}

import { app } from "../App.ts";
import { BrowserWindow } from "../BrowserWindow.ts";
import { questions } from "../dialog.ts";
import { Menu } from "../Menu.ts";
import { notes, type Opened, opened } from "../outside.ts";
import { powerMonitor } from "../powerMonitor.ts";
import { type DisplayFacts, screen } from "../screen.ts";
import type { WindowState } from "../windowState.ts";
import { pressAt, pressKey, type Scroll, scrollAt } from "./hands.ts";

/** What stands on the workstation's screen, and what the program did outside of it. */
export interface DeskState {
  /** From the back to the front. */
  windows: WindowState[];
  questions: { type: string; message: string; detail: string; buttons: string[] }[];
  menu: { label: string; accelerator?: string; enabled: boolean }[];
  opened: Opened[];
}

/** What the person at the desk, or the world around it, does. */
export interface Orders {
  /** Presses this button of the oldest open box. */
  answer?: string;
  /** Picks the menu item with this label. */
  menu?: string;
  /** Clicks the notification with this title. */
  note?: string;
  /** Clicks at this point of the screen. */
  press?: Electron.Point;
  scroll?: Scroll;
  /** A key for the focused window, by its name in the browser. */
  key?: string;
  displays?: DisplayFacts[];
  cursor?: Electron.Point;
  idleSeconds?: number;
  locked?: boolean;
  power?: "suspend" | "resume" | "shutdown";
}

export function deskState(): DeskState {
  return {
    windows: BrowserWindow.stacked().map((window) => window.currentState()),
    questions: [...questions].map(({ answer: _, ...question }) => question),
    menu: (Menu.getApplicationMenu()?.all() ?? [])
      .filter(({ label }) => label)
      .map(({ label, accelerator, enabled }) => ({ label, accelerator, enabled })),
    opened,
  };
}

/** Throws with a sentence for whoever gave an order that can't be followed. */
export async function follow(orders: Orders): Promise<void> {
  const { answer, menu, note, press, scroll, key, displays, cursor, idleSeconds, locked, power } = orders;
  if (displays) screen.arrange(displays);
  if (cursor) screen.cursor = cursor;
  if (idleSeconds !== undefined) powerMonitor.idleSeconds = idleSeconds;
  if (locked !== undefined) powerMonitor.locked = locked;
  if (power) powerMonitor.emit(power);
  if (answer !== undefined) answerBox(answer);
  if (menu !== undefined) pickItem(menu);
  if (note !== undefined) clickNote(note);
  if (press) await pressAt(press);
  if (scroll) await scrollAt(scroll);
  if (key) await pressKey(key);
}

function answerBox(label: string): void {
  const [question] = questions;
  if (!question) throw new Error(`No box is open to answer with "${label}".`);
  const button = question.buttons.indexOf(label);
  if (button === -1) throw new Error(`The box "${question.message}" has only: ${question.buttons.join(", ")}.`);
  question.answer(button);
}

function clickNote(title: string): void {
  const note = [...notes].find((candidate) => candidate.title === title);
  if (!note) throw new Error(`No notification says "${title}".`);
  note.emit("click", {});
  note.close();
}

function pickItem(label: string): void {
  const item = Menu.getApplicationMenu()
    ?.all()
    .find((candidate) => candidate.label === label);
  if (!item) throw new Error(`${app.name}'s menu has no "${label}".`);
  item.click();
}

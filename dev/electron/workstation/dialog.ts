import { haveDisplay } from "../chromium/program.ts";
import { inWholeProgramTest } from "../inTest.ts";
import type { BrowserWindow } from "../window/BrowserWindow.ts";

/** A box that waits for its answer. */
export interface Question {
  message: string;
  detail: string;
  buttons: string[];
  answer: (button: number) => void;
}

export const questions = new Set<Question>();

const GLANCE_MS = 5000;
let seenAt = Number.NEGATIVE_INFINITY;

/** Somebody looks at the screen just now, and can answer a box. */
export function somebodyLooks(): void {
  seenAt = performance.now();
}

/** A box is cancelled at once unless a test has started the program, or a person looks at its desk. */
const attended = () => inWholeProgramTest || performance.now() - seenAt < GLANCE_MS;

/** There is no `showMessageBoxSync`: it would stop every timer, and with them Esc and the pause of a run. */
export const dialog = {
  async showMessageBox(window: BrowserWindow, options: Electron.MessageBoxOptions): Promise<{ response: number }> {
    if (haveDisplay) return { response: await askOnDisplay(window, options) };
    return { response: attended() ? await ask(options) : cancel(options) };
  },
};

function ask({ message, detail = "", buttons = [] }: Electron.MessageBoxOptions): Promise<number> {
  return new Promise((resolve) => {
    const question: Question = {
      message,
      detail,
      buttons,
      answer(button) {
        questions.delete(question);
        resolve(button);
      },
    };
    questions.add(question);
  });
}

/** Chromium's own box has only "OK" and "Cancel". */
async function askOnDisplay({ webContents }: BrowserWindow, options: Electron.MessageBoxOptions): Promise<number> {
  const { message, detail = "", buttons = [], cancelId = 0 } = options;
  const kind = buttons.length > 1 ? "confirm" : "alert";
  const text = JSON.stringify(`${message}\n\n${detail}`);
  const agreed = await webContents.executeJavaScript(`${kind}(${text})`, true).catch(() => false);
  return agreed ? buttons.findIndex((_, button) => button !== cancelId) : cancelId;
}

function cancel({ message, detail = "", buttons = [], cancelId = 0 }: Electron.MessageBoxOptions): number {
  console.error(`[box] ${message} ${detail} → ${buttons[cancelId]}`);
  return cancelId;
}

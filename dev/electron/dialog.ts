import { BrowserWindow } from "./BrowserWindow.ts";
import { haveDisplay } from "./chromium/program.ts";
import { inWholeProgramTest } from "./inTest.ts";

/** A box that waits for its answer. */
export interface Question {
  type: string;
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

type Offered = "showErrorBox" | "showMessageBox" | "showMessageBoxSync";
type Options = Electron.MessageBoxOptions;

export const dialog: Pick<Electron.Dialog, Offered> = {
  async showMessageBox(...given: [unknown, Options] | [Options]) {
    const options = given.at(-1) as Options;
    const window = given.length === 2 ? (given[0] as BrowserWindow) : BrowserWindow.getFocusedWindow();
    let response = cancelOf(options);
    if (haveDisplay && window) response = await askOnDisplay(window, options);
    else if (attended()) response = await ask(options);
    tell(options, response);
    return { response, checkboxChecked: options.checkboxChecked === true };
  },
  showMessageBoxSync(...given: [unknown, Options] | [Options]) {
    const options = given.at(-1) as Options;
    tell(options, cancelOf(options));
    return cancelOf(options);
  },
  showErrorBox(title, content) {
    tell({ type: "error", message: title, detail: content }, 0);
  },
};

function ask({ type = "none", message, detail = "", buttons = ["OK"] }: Options): Promise<number> {
  return new Promise((resolve) => {
    const question: Question = {
      type,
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
async function askOnDisplay({ webContents }: BrowserWindow, options: Options): Promise<number> {
  const text = [options.message, options.detail].filter(Boolean).join("\n\n");
  const buttons = options.buttons ?? ["OK"];
  const kind = buttons.length > 1 ? "confirm" : "alert";
  const agreed = await webContents.executeJavaScript(`${kind}(${JSON.stringify(text)})`, true).catch(() => false);
  const cancel = cancelOf(options);
  return agreed ? buttons.findIndex((_, button) => button !== cancel) : cancel;
}

/** The button that Electron takes when the box is closed without a choice. */
function cancelOf({ buttons = ["OK"], cancelId }: Options): number {
  if (cancelId !== undefined) return cancelId;
  const refusal = buttons.findIndex((button) => /^(cancel|no)$/i.test(button));
  return refusal === -1 ? 0 : refusal;
}

function tell({ message, detail, buttons = ["OK"] }: Options, response: number): void {
  console.error(`[box] ${[message, detail].filter(Boolean).join(" ")} → ${buttons[response]}`);
}

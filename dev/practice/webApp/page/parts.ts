// What every area of the page is made of.
import { byId } from "../../../../src/pages/shared/page.ts";

export const tarnel = window.corvaneTarnel;

export function element<Tag extends keyof HTMLElementTagNameMap>(tag: Tag, ...content: (string | Node)[]) {
  const made = document.createElement(tag);
  made.append(...content);
  return made;
}

export function row(...cells: (string | Node)[]): HTMLTableRowElement {
  return element("tr", ...cells.map((cell) => element("td", cell)));
}

export function button(label: string, status: HTMLElement, act: () => unknown): HTMLButtonElement {
  const made = element("button", label);
  made.type = "button";
  onPress(made, status, act);
  return made;
}

/** The button rests while its work goes on, and a failure is said in `status`. */
export function onPress(pressed: HTMLButtonElement, status: HTMLElement, act: () => unknown): void {
  pressed.addEventListener("click", async () => {
    pressed.disabled = true;
    await sayingFailure(status, act);
    pressed.disabled = false;
  });
}

export function onSubmit(form: HTMLFormElement, status: HTMLElement, act: (fields: Record<string, string>) => unknown) {
  form.addEventListener("submit", (event) => {
    event.preventDefault();
    void sayingFailure(status, () => act(Object.fromEntries(new FormData(form)) as Record<string, string>));
  });
}

export async function sayingFailure(status: HTMLElement, act: () => unknown): Promise<void> {
  try {
    await act();
  } catch (error) {
    say(status, error instanceof Error ? error.message : String(error), true);
  }
}

export function say(status: HTMLElement, text: string, bad = false): void {
  status.textContent = text;
  status.classList.toggle("bad", bad);
}

/** Adds a line to "What Tarnel said". */
export function note(text: string): void {
  byId("events").prepend(element("li", element("time", new Date().toLocaleTimeString()), ` ${text}`));
}

/** Asks the practice's own server; with a body, tells it. */
export async function askPractice<Answer>(path: string, body?: unknown): Promise<Answer> {
  const response = await fetch(path, body === undefined ? {} : { method: "POST", body: JSON.stringify(body) });
  if (!response.ok) throw new Error(await response.text());
  return response.json();
}

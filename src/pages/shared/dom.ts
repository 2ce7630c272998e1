export const root = document.documentElement;

export function make<K extends keyof HTMLElementTagNameMap>(
  tag: K,
  className = "",
  ...content: (Node | string)[]
): HTMLElementTagNameMap[K] {
  const element = document.createElement(tag);
  element.className = className;
  element.append(...content);
  return element;
}

/** One of the page's own drawings, as large as the styles say. */
export function icon(name: string): SVGSVGElement {
  const svg = document.createElementNS("http://www.w3.org/2000/svg", "svg");
  const use = document.createElementNS("http://www.w3.org/2000/svg", "use");
  use.setAttribute("href", `#icon-${name}`);
  svg.setAttribute("aria-hidden", "true");
  svg.append(use);
  return svg;
}

/** Writes only what changed: a page that repeats itself draws no new frame. */
export function setText(element: Element, text: string): void {
  if (element.textContent !== text) element.textContent = text;
}

/** A line that is not there while it has nothing to say. */
export function setLine(element: HTMLElement, text = ""): void {
  setText(element, text.trim());
  element.hidden = !text.trim();
}

/** A button as a new state offers it: there, pressable, and under its own name again. */
export function offer(button: HTMLButtonElement, offered = true, label?: string): void {
  button.hidden = !offered;
  button.disabled = false;
  if (label) setText(button, label);
}

export function disable(...buttons: Iterable<HTMLButtonElement>[]): void {
  for (const button of buttons.flatMap((some) => [...some])) button.disabled = true;
}

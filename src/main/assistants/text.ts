/** Every run of white space as one blank, and none at the ends. */
export function oneLine(text: string): string {
  return text.replace(/\s+/g, " ").trim();
}

/** One line of at most `max` characters, and "…" where more was cut. */
export function clip(text: string, max = 80): string {
  const line = oneLine(text);
  return line.length > max ? `${cut(line, max)}…` : line;
}

/** What a chat shows of a tool's result. */
export function peek(text: string): string {
  return clip(text, 200);
}

/** The first characters, and never half of one: the model service refuses a request that holds one. */
export function cut(text: string, max: number): string {
  return text.slice(0, max).replace(/[\ud800-\udbff]$/, "");
}

import { desktop } from "./desktop.ts";

const modifiers: Record<string, number> = { "+": 0x10, "^": 0x11, "%": 0x12 };

const namedKeys: Record<string, number> = {
  BACKSPACE: 0x08,
  BS: 0x08,
  TAB: 0x09,
  ENTER: 0x0d,
  ESC: 0x1b,
  PGUP: 0x21,
  PGDN: 0x22,
  END: 0x23,
  HOME: 0x24,
  LEFT: 0x25,
  UP: 0x26,
  RIGHT: 0x27,
  DOWN: 0x28,
  INSERT: 0x2d,
  INS: 0x2d,
  DELETE: 0x2e,
  DEL: 0x2e,
};

/** Presses keys written as SendKeys writes them, such as "%f" or "^{F4}", in the window in front. */
export function sendAccelerator(accelerator: string): boolean {
  const chords = chordsOf(accelerator);
  return chords?.every((chord) => desktop().pressChord(chord)) ?? false;
}

/** The virtual keys of each chord; null for anything that isn't made of letters, digits, ^ % ~ + and named keys. */
export function chordsOf(accelerator: string): number[][] | null {
  const chords: number[][] = [];
  let held: number[] = [];
  for (const [sign, name] of accelerator.matchAll(/\{([A-Z0-9]+)\}|./gis)) {
    const modifier = modifiers[sign];
    if (modifier !== undefined) {
      held.push(modifier);
      continue;
    }
    const key = name ? namedKey(name.toUpperCase()) : plainKey(sign);
    if (key === null) return null;
    chords.push([...held, key]);
    held = [];
  }
  return chords.length > 0 && held.length === 0 ? chords : null;
}

function namedKey(name: string): number | null {
  const functionKey = /^F([1-9]|1[0-9]|2[0-4])$/.exec(name);
  return functionKey ? 0x6f + Number(functionKey[1]) : (namedKeys[name] ?? null);
}

/** Letters and digits carry the code of their capital letter or digit. */
function plainKey(sign: string): number | null {
  if (sign === "~") return namedKeys.ENTER ?? null;
  return /^[a-z0-9]$/i.test(sign) ? sign.toUpperCase().charCodeAt(0) : null;
}

// This function also runs inside pages, as text: it may use nothing but the common globals.

export interface Wire {
  write(value: unknown): string;
  read(text: string): unknown;
}

/** Plain data as a line of text, also what JSON would drop or change. Anything else is refused, not bent. */
export function buildWire(): Wire {
  const unsaid: Record<string, unknown> = {
    undefined: undefined,
    NaN: Number.NaN,
    Infinity: 1 / 0,
    "-Infinity": -1 / 0,
  };

  function pack(this: Record<string, unknown>, key: string): unknown {
    const value = this[key];
    if (value === undefined || (typeof value === "number" && !Number.isFinite(value))) return { $is: String(value) };
    const kind = Object.prototype.toString.call(value);
    if (/Object|Array|String|Number|Boolean|Null/.test(kind) && !ArrayBuffer.isView(value)) return value;
    throw new Error("An object could not be cloned.");
  }

  return {
    write: (value) => JSON.stringify(value, pack),
    read: (text) => JSON.parse(text, (_, value) => (typeof value?.$is === "string" ? unsaid[value.$is] : value)),
  };
}

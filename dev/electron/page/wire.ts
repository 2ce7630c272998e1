// This function also runs inside pages, as text: it may use nothing but the common globals.

export interface Wire {
  write(value: unknown): string;
  read(text: string): unknown;
}

/** What stands on the wire for a value that JSON can't say. */
interface Packed {
  $is: string;
  bytes?: string;
}

/** Plain data and typed arrays as a line of text, also what JSON would drop or change. Anything else is refused, not bent. */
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
    const kind = Object.prototype.toString.call(value).slice("[object ".length, -1);
    if (ArrayBuffer.isView(value))
      return packBytes(kind, new Uint8Array(value.buffer, value.byteOffset, value.byteLength));
    if (kind === "ArrayBuffer") return packBytes(kind, new Uint8Array(value as ArrayBuffer));
    if (/^(Object|Array|String|Number|Boolean|Null)$/.test(kind)) return value;
    throw new Error("An object could not be cloned.");
  }

  function packBytes(kind: string, bytes: Uint8Array): Packed {
    let text = "";
    for (let at = 0; at < bytes.length; at += 8192)
      text += Reflect.apply(String.fromCharCode, null, bytes.subarray(at, at + 8192));
    return { $is: kind, bytes: btoa(text) };
  }

  function unpack({ $is: kind, bytes }: Packed): unknown {
    if (bytes === undefined) return unsaid[kind];
    const text = atob(bytes);
    const read = new Uint8Array(text.length);
    for (let at = 0; at < text.length; at += 1) read[at] = text.charCodeAt(at);
    if (kind === "ArrayBuffer") return read.buffer;
    return /^(\w+Array|DataView)$/.test(kind) ? new (Reflect.get(globalThis, kind))(read.buffer) : undefined;
  }

  /** Not as a reviver of JSON's, which would take a field that is undefined out of its object. */
  function unpackAll(value: unknown): unknown {
    if (typeof value !== "object" || value === null) return value;
    const fields = value as Record<string, unknown>;
    if (typeof fields.$is === "string") return unpack(value as Packed);
    for (const key of Object.keys(fields)) fields[key] = unpackAll(fields[key]);
    return value;
  }

  return {
    write: (value) => JSON.stringify(value, pack),
    read: (text) => unpackAll(JSON.parse(text)),
  };
}

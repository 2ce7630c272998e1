// This function also runs inside pages, as text: it may use nothing but its parameters and the common globals.

export interface Wire {
  write(value: unknown): string;
  read(text: string): unknown;
}

/** Structured clone over a line of text: what JSON can't say travels under a mark of its own. */
export function buildWire(toBase64: (bytes: Uint8Array) => string, fromBase64: (text: string) => Uint8Array): Wire {
  const mark = "$is";
  const views: Record<string, (buffer: ArrayBuffer) => unknown> = {
    ArrayBuffer: (buffer) => buffer,
    DataView: (buffer) => new DataView(buffer),
    Int8Array: (buffer) => new Int8Array(buffer),
    Uint8Array: (buffer) => new Uint8Array(buffer),
    Uint8ClampedArray: (buffer) => new Uint8ClampedArray(buffer),
    Int16Array: (buffer) => new Int16Array(buffer),
    Uint16Array: (buffer) => new Uint16Array(buffer),
    Int32Array: (buffer) => new Int32Array(buffer),
    Uint32Array: (buffer) => new Uint32Array(buffer),
    Float32Array: (buffer) => new Float32Array(buffer),
    Float64Array: (buffer) => new Float64Array(buffer),
  };

  const pack = (value: unknown): unknown => {
    switch (typeof value) {
      case "string":
      case "boolean":
        return value;
      case "number":
        return Number.isFinite(value) && !Object.is(value, -0)
          ? value
          : { [mark]: "number", value: Object.is(value, -0) ? "-0" : String(value) };
      case "undefined":
        return { [mark]: "undefined" };
      case "bigint":
        return { [mark]: "bigint", value: String(value) };
      case "object":
        return value === null ? null : packObject(value);
      default:
        throw new Error("An object could not be cloned.");
    }
  };

  const packObject = (value: object): unknown => {
    if (Array.isArray(value)) return value.map(pack);
    if (value instanceof Date) return { [mark]: "Date", value: value.getTime() };
    if (value instanceof Map) return { [mark]: "Map", value: pack([...value]) };
    if (value instanceof Set) return { [mark]: "Set", value: pack([...value]) };
    if (value instanceof Error) return { [mark]: "Error", value: [value.name, value.message] };
    if (value instanceof Promise || value instanceof WeakMap) throw new Error("An object could not be cloned.");
    if (value instanceof ArrayBuffer) return { [mark]: "ArrayBuffer", value: toBase64(new Uint8Array(value)) };
    if (ArrayBuffer.isView(value)) {
      // Node's Buffer is a Uint8Array to everyone else.
      const name = value instanceof Uint8Array ? "Uint8Array" : value.constructor.name;
      return { [mark]: name, value: toBase64(new Uint8Array(value.buffer, value.byteOffset, value.byteLength)) };
    }
    const packed: Record<string, unknown> = {};
    for (const [key, item] of Object.entries(value)) packed[key] = pack(item);
    return mark in packed ? { [mark]: "object", value: Object.entries(packed) } : packed;
  };

  const unpack = (value: unknown): unknown => {
    if (typeof value !== "object" || value === null) return value;
    if (Array.isArray(value)) return value.map(unpack);
    if (mark in value) return unpackMarked(value as { $is: string; value: never });
    const record = value as Record<string, unknown>;
    for (const key of Object.keys(record)) {
      const item = record[key];
      if (typeof item === "object" && item !== null) record[key] = unpack(item);
    }
    return record;
  };

  const unpackMarked = ({ $is: kind, value }: { $is: string; value: never }): unknown => {
    if (kind === "undefined") return undefined;
    if (kind === "number") return Number(value);
    if (kind === "bigint") return BigInt(value);
    if (kind === "Date") return new Date(value);
    if (kind === "Map") return new Map(unpack(value) as [unknown, unknown][]);
    if (kind === "Set") return new Set(unpack(value) as unknown[]);
    if (kind === "Error") return Object.assign(new Error(value[1]), { name: value[0] });
    if (kind === "object") return Object.fromEntries((value as [string, unknown][]).map(([k, v]) => [k, unpack(v)]));
    const bytes = fromBase64(value);
    return views[kind]?.(bytes.buffer.slice(bytes.byteOffset, bytes.byteOffset + bytes.byteLength) as ArrayBuffer);
  };

  return { write: (value) => JSON.stringify(pack(value)), read: (text) => unpack(JSON.parse(text)) };
}

import { desktop } from "./desktop.ts";

export interface RegistryValue {
  /** Such as "REG_SZ". */
  type: string;
  data: string;
}

/** One value's data, "" naming the key's default value; null when there is none. */
export async function readRegistryValue(key: string, value: string, timeoutMs = 4000): Promise<string | null> {
  const printed = await desktop().queryRegistry(key, { value, timeoutMs });
  // The only value printed; what the default one is called depends on Windows' language.
  const [found] = parseRegQuery(printed ?? "")
    .values()
    .flatMap((values) => values.values());
  return found?.data ?? null;
}

/** What `reg.exe query` printed: every key with its values by name. */
export function parseRegQuery(text: string): Map<string, Map<string, RegistryValue>> {
  const keys = new Map<string, Map<string, RegistryValue>>();
  let values: Map<string, RegistryValue> | undefined;
  for (const line of text.split("\n").map((each) => each.trimEnd())) {
    if (/^HK(?:EY_[A-Z_]+|CU|LM|CR|U|CC)\\/.test(line)) {
      values = new Map();
      keys.set(line, values);
      continue;
    }
    const [, name, type, data = ""] = /^\s+(.*?)\s{2,}(REG_[A-Z0-9_]+)(?:\s{2,}(.*))?$/.exec(line) ?? [];
    if (name !== undefined && type) values?.set(name, { type, data: data.trim() });
  }
  return keys;
}

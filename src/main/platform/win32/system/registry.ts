import type { Desktop, RegistryPath } from "../../contract.ts";
import { type Koffi, textOf } from "../koffi.ts";

/** Handles of 32 bits that Windows spreads over 64 with their sign. */
const roots = { HKCU: 0x80000001 | 0, HKLM: 0x80000002 | 0 };
const mayRead = 0x20019;
/** Texts, with the variables in them filled in, and whole numbers of 32 and 64 bits. */
const textsAndNumbers = 0x02 | 0x10 | 0x40;
const types = { number: 4, longNumber: 11 };

export function registryCalls(koffi: Koffi): Pick<Desktop, "registryValue" | "registryKeys"> {
  const advapi32 = koffi.load("advapi32.dll");
  const RegGetValueW = advapi32.func(
    "int RegGetValueW(intptr root, str16 key, str16 value, uint32 flags, _Out_ uint32 *type, void *data, _Inout_ uint32 *size)",
  );
  const RegOpenKeyExW = advapi32.func(
    "int RegOpenKeyExW(intptr root, str16 key, uint32 options, uint32 access, _Out_ intptr *opened)",
  );
  const RegEnumKeyExW = advapi32.func(
    "int RegEnumKeyExW(intptr key, uint32 index, void *name, _Inout_ uint32 *units, void *reserved, void *class, void *classUnits, void *written)",
  );
  const RegCloseKey = advapi32.func("int RegCloseKey(intptr key)");

  const data = Buffer.alloc(2 * 32_768);

  const split = (key: RegistryPath) => [roots[key.slice(0, 4) as keyof typeof roots], key.slice(5)] as const;

  return {
    registryValue(key, name) {
      const [root, path] = split(key);
      const type: [number] = [0];
      const size: [number] = [data.length];
      if (RegGetValueW(root, path, name, textsAndNumbers, type, data, size) !== 0) return null;
      if (type[0] === types.number) return data.readUInt32LE();
      if (type[0] === types.longNumber) return data.readBigUInt64LE();
      return textOf(data, size[0] / 2).replace(/\0+$/, "");
    },
    registryKeys(key) {
      const [root, path] = split(key);
      const opened: [number | bigint] = [0];
      if (RegOpenKeyExW(root, path, 0, mayRead, opened) !== 0) return [];
      const names: string[] = [];
      for (;;) {
        const units: [number] = [256];
        if (RegEnumKeyExW(opened[0], names.length, data, units, null, null, null, null) !== 0) break;
        names.push(textOf(data, units[0]));
      }
      RegCloseKey(opened[0]);
      return names;
    },
  };
}

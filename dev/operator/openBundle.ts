// Opens a sealed bundle as the maker's operator does. Written from the format alone, so that a fault of the sealing side
// isn't repeated here and hidden.
import { createDecipheriv, createPublicKey, diffieHellman, hkdfSync, type KeyObject } from "node:crypto";

export interface OpenedEntry {
  name: string;
  bytes: Buffer;
}

/** What stands before the 32 bytes of an X25519 public key in DER. */
const X25519_DER_PREFIX = Buffer.from("302a300506032b656e032100", "hex");

/** Throws for a bundle that was changed, cut short or sealed to somebody else. */
export function openBundle(file: Buffer, privateKey: KeyObject, label: string): OpenedEntry[] {
  if (file.length < 65 || file.toString("latin1", 0, 4) !== "CVWT") throw new Error("not a sealed bundle");
  if (file[4] !== 1) throw new Error(`a bundle of version ${file[4]} can't be opened`);
  const der = Buffer.concat([X25519_DER_PREFIX, file.subarray(5, 37)]);
  const secret = diffieHellman({ privateKey, publicKey: createPublicKey({ key: der, format: "der", type: "spki" }) });
  const key = new Uint8Array(hkdfSync("sha256", secret, file.subarray(0, 5), label, 32));
  const decipher = createDecipheriv("aes-256-gcm", key, file.subarray(37, 49)).setAuthTag(file.subarray(-16));
  const container = decipher.update(file.subarray(49, -16));
  try {
    decipher.final();
  } catch {
    throw new Error("the bundle was changed, or is sealed to another key");
  }
  return parseContainer(container);
}

export function parseContainer(container: Buffer): OpenedEntry[] {
  let at = 0;
  const take = (length: number, field: string) => {
    if (length > container.length - at) throw new Error(`container truncated at ${field}`);
    at += length;
    return container.subarray(at - length, at);
  };
  const entries: OpenedEntry[] = [];
  while (at < container.length) {
    const name = take(take(4, "nameLen").readUInt32LE(), "name").toString();
    entries.push({ name, bytes: take(Number(take(8, "size").readBigUInt64LE()), "bytes") });
  }
  return entries;
}

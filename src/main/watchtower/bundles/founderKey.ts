// The key that bundles are sealed to. Only the maker's operator holds its private half.
import { buildSettings } from "../../base/buildSettings.ts";

/** This build cannot seal. */
export class WatchtowerKeyError extends Error {
  override name = "WatchtowerKeyError";

  constructor(reason: string) {
    super(`watchtower founder key unavailable: ${reason}`);
  }
}

/** The operator's X25519 public key, 32 bytes. Throws when the build was given none that can be used. */
export function founderPublicKeyRaw(): Buffer {
  const text = buildSettings.watchtowerPublicKey.trim();
  if (text === "") {
    throw new WatchtowerKeyError("the key is still the placeholder; npm run operator-key makes a pair for the build");
  }
  const key = Buffer.from(text, "base64");
  // Node's decoder skips what it doesn't understand.
  if (key.toString("base64") !== text) throw new WatchtowerKeyError("public key is not valid base64");
  if (key.length !== 32) throw new WatchtowerKeyError(`public key must be exactly 32 raw bytes, got ${key.length}`);
  return key;
}

export function watchtowerKeyConfigured(): boolean {
  try {
    founderPublicKeyRaw();
    return true;
  } catch {
    return false;
  }
}

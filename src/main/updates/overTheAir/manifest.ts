// What the maker says of a new engine, and how that is known to be the maker's word.
import { createHash, createPublicKey, type KeyObject, timingSafeEqual, verify } from "node:crypto";
import { z } from "zod";

const CUA_MANIFEST_SCHEMA = 1;

/** A version also names a folder. */
const version = z.string().regex(/^\d+\.\d+\.\d+(?:[-+][0-9A-Za-z.-]+)?$/);

export const CuaManifestSchema = z.strictObject({
  schema: z.literal(CUA_MANIFEST_SCHEMA),
  version,
  engineApi: z.int().min(0),
  minTarnelVersion: version,
  bundleUrl: z.url().startsWith("https://"),
  sha256: z.string().regex(/^[0-9a-f]{64}$/),
  signature: z.string().min(40),
  releasedAt: z.string(),
  notes: z.string().max(2000).default(""),
});
export type CuaManifest = z.infer<typeof CuaManifestSchema>;

export function manifestSignatureValid(manifest: CuaManifest, publicKeyPem: string): boolean {
  const key = signingKey(publicKeyPem);
  const payload = Buffer.from(canonicalSigningPayload(manifest));
  return key !== null && verify(null, payload, key, Buffer.from(manifest.signature, "base64"));
}

/** Null for a placeholder, and for every key that isn't Ed25519. */
export function signingKey(publicKeyPem: string): KeyObject | null {
  if (publicKeyPem.includes("PLACEHOLDER_RUN_KEYGEN")) return null;
  try {
    const key = createPublicKey(publicKeyPem);
    return key.asymmetricKeyType === "ed25519" ? key : null;
  } catch {
    return null;
  }
}

export function sha256Matches(bundle: Uint8Array, expectedHex: string): boolean {
  const expected = Buffer.from(expectedHex, "hex");
  return expected.length === 32 && timingSafeEqual(expected, createHash("sha256").update(bundle).digest());
}

/** The maker signs this text, byte for byte. The bundle is bound by its digest; its address and the notes are not. */
export function canonicalSigningPayload(manifest: CuaManifest): string {
  const signed = ["schema", "version", "engineApi", "minTarnelVersion", "sha256"] as const;
  return signed.map((field) => `${field}=${manifest[field]}`).join("\n");
}

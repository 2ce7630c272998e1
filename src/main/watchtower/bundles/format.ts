// The sealed bundle, byte by byte. The operator's opener relies on every line of it.
//
//   file:       "CVWT" | version (1) | one-time X25519 public key (32) | IV (12) | AES-256-GCM of the container | tag (16)
//   container:  for each entry: length of its name (4) | name, UTF-8 | length of its bytes (8) | bytes; little-endian
import {
  createCipheriv,
  createPublicKey,
  diffieHellman,
  generateKeyPairSync,
  hkdfSync,
  randomBytes,
} from "node:crypto";
import { setImmediate as nextTurn } from "node:timers/promises";
import { buildSettings } from "../../base/buildSettings.ts";
import { founderPublicKeyRaw } from "./founderKey.ts";

const CVWT_MAGIC = "CVWT";
const CVWT_VERSION = 1;
const TAG_BYTES = 16;

interface BundleEntry {
  name: string;
  bytes: Uint8Array;
}

export interface SealOptions {
  /** In place of the build's own. */
  operatorKey?: Uint8Array;
}

/** Seals what is in memory. Throws without a usable key. */
export function sealBundle(entries: readonly BundleEntry[], options: SealOptions = {}): Buffer {
  return sealToFounder(buildContainer(entries), options.operatorKey);
}

/** The same for megabytes: other work runs between the pieces. */
export async function sealBundleInTurns(entries: { name: string; pieces: Uint8Array[] }[]): Promise<Buffer> {
  const sizeOf = (pieces: Uint8Array[]) => pieces.reduce((sum, { length }) => sum + length, 0);
  const container = entries.flatMap(({ name, pieces }) => [entryHead(name, sizeOf(pieces)), ...pieces]);
  const seal = beginSeal();
  const sealed = Buffer.alloc(seal.header.length + sizeOf(container) + TAG_BYTES);
  let at = seal.header.copy(sealed);
  for (const piece of container) {
    at += seal.encrypt(piece).copy(sealed, at);
    await nextTurn();
  }
  seal.end().copy(sealed, at);
  return sealed;
}

export function sealToFounder(plaintext: Uint8Array, operatorKey?: Uint8Array): Buffer {
  const seal = beginSeal(operatorKey);
  return Buffer.concat([seal.header, seal.encrypt(plaintext), seal.end()]);
}

export function buildContainer(entries: readonly BundleEntry[]): Buffer {
  return Buffer.concat(entries.flatMap(({ name, bytes }) => [entryHead(name, bytes.length), bytes]));
}

/** What stands before an entry's bytes. */
export function entryHead(name: string, size: number): Buffer {
  const nameLength = Buffer.byteLength(name);
  const head = Buffer.alloc(4 + nameLength + 8);
  head.writeUInt32LE(nameLength);
  head.write(name, 4);
  head.writeBigUInt64LE(BigInt(size), 4 + nameLength);
  return head;
}

/** One bundle in the making: its file is the header, the container's encrypted pieces in their order, and the end. */
export interface Seal {
  header: Buffer;
  encrypt(piece: Uint8Array): Buffer;
  end(): Buffer;
}

export function beginSeal(operatorKey: Uint8Array = founderPublicKeyRaw()): Seal {
  if (operatorKey.length !== 32) throw new Error(`X25519 raw public key must be 32 bytes, got ${operatorKey.length}`);
  const x = Buffer.from(operatorKey).toString("base64url");
  const operator = createPublicKey({ format: "jwk", key: { kty: "OKP", crv: "X25519", x } });
  const oneTime = generateKeyPairSync("x25519");
  const secret = diffieHellman({ privateKey: oneTime.privateKey, publicKey: operator });

  const signature = Buffer.concat([Buffer.from(CVWT_MAGIC), Buffer.of(CVWT_VERSION)]);
  const key = Buffer.from(hkdfSync("sha256", secret, signature, buildSettings.bundleKeyLabel, 32));
  const iv = randomBytes(12);
  const cipher = createCipheriv("aes-256-gcm", key, iv);
  const oneTimeKey = oneTime.publicKey.export({ format: "der", type: "spki" }).subarray(-32);
  return {
    header: Buffer.concat([signature, oneTimeKey, iv]),
    encrypt: (piece) => cipher.update(piece),
    end: () => Buffer.concat([cipher.final(), cipher.getAuthTag()]),
  };
}

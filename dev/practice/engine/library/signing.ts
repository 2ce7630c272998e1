// How the practice's fleet signs a skill, and how its engine checks that. Every key is made on the spot.
import { createHash, createPublicKey, generateKeyPairSync, sign, verify } from "node:crypto";
import { existsSync, readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { sha256 } from "../../../../src/main/base/texts/sha256.ts";
import { canonicalJson } from "../../../../src/main/fleet/forms.ts";

type Skill = Record<string, unknown>;

interface SignersFile {
  signers: { key_id: string; label: string; public_key: string }[];
}

/** What a workstation writes into its own copy. */
const UNSIGNED_FIELDS = ["signature", "version", "trust", "provenance", "stats", "created_at", "_stored_hash"];

export class Signer {
  readonly #keys = generateKeyPairSync("ed25519");
  readonly #publicKey = Buffer.from(this.#keys.publicKey.export({ format: "jwk" }).x ?? "", "base64url");
  readonly #id = createHash("sha256").update(this.#publicKey).digest("hex").slice(0, 16);

  signed(skill: Skill): Skill {
    const value = sign(null, Buffer.from(signableText(skill)), this.#keys.privateKey).toString("hex");
    return { ...skill, signature: { key_id: this.#id, value } };
  }

  /** From now on the engine of this home trusts the key, in place of the practice's earlier one. */
  pinIn(engineHome: string): void {
    const path = join(engineHome, "trusted-signers.json");
    const others = readSigners(path).filter(({ label }) => label !== "practice");
    const own = { key_id: this.#id, label: "practice", public_key: this.#publicKey.toString("hex") };
    writeFileSync(path, JSON.stringify({ schema: "trusted-signers/v1", signers: [...others, own] }, null, 2));
  }
}

export function isSignedByOneOf(signersPath: string, skill: Skill): boolean {
  const { key_id, value } = Object(skill.signature);
  const signer = readSigners(signersPath).find((known) => known.key_id === key_id);
  if (!signer) return false;
  const x = Buffer.from(signer.public_key, "hex").toString("base64url");
  const key = createPublicKey({ format: "jwk", key: { kty: "OKP", crv: "Ed25519", x } });
  return verify(null, Buffer.from(signableText(skill)), key, Buffer.from(String(value), "hex"));
}

/** What a recall names a skill by. */
export function signableSha256(skill: Skill): string {
  return sha256(signableText(skill));
}

function signableText(skill: Skill): string {
  return canonicalJson(Object.fromEntries(Object.entries(skill).filter(([key]) => !UNSIGNED_FIELDS.includes(key))));
}

function readSigners(path: string): SignersFile["signers"] {
  return existsSync(path) ? (JSON.parse(readFileSync(path, "utf8")) as SignersFile).signers : [];
}

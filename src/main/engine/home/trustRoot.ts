/** Pins the maker's keys in the list by which the engine checks the fleet's skills. Others write that list too. */

import { readFile } from "node:fs/promises";
import { join } from "node:path";
import { isJsonObject, parseJsonObject, textOr, withSortedKeys } from "../../../shared/json.ts";
import { buildSettings } from "../../base/buildSettings.ts";
import { writeWhole } from "../../base/files/wholeFile.ts";
import { log, messageOf } from "../../base/log.ts";
import { sha256 } from "../../base/texts/sha256.ts";
import { resolveCuaDataHome } from "./dataHome.ts";

const SIGNERS_SCHEMA = "trusted-signers/v1";

export function trustedSignersPath(env = process.env): string {
  return join(resolveCuaDataHome(env), "trusted-signers.json");
}

/** Only ever appends, and never fails. */
export async function provisionSkillTrustRoot(): Promise<void> {
  const path = trustedSignersPath();
  try {
    const anchors = anchorsOfThisBuild();
    if (anchors.length === 0) return;
    const list = await readList(path);
    if (!Array.isArray(list?.signers)) {
      log(
        "skill-trust",
        `${path} exists but is not a trusted-signers file — leaving it untouched (fleet keys NOT pinned; repair or delete it).`,
      );
      return;
    }
    const pinned = new Set(list.signers.flatMap(keyIdsOf));
    const missing = anchors.filter((anchor) => !pinned.has(anchor.key_id));
    if (missing.length === 0) return;
    const signers = [...list.signers, ...missing.map((anchor) => ({ ...anchor, added_at: Date.now() / 1000 }))];
    const next = { ...list, schema: textOr(list.schema, SIGNERS_SCHEMA), signers };
    writeWhole(path, JSON.stringify(withSortedKeys(next), null, 2));
  } catch (error) {
    log(
      "skill-trust",
      `could not provision ${path}: ${messageOf(error)} — fleet skills will verify only against already-pinned keys.`,
    );
  }
}

function anchorsOfThisBuild() {
  return Object.entries(buildSettings.skillTrustAnchors).flatMap(([label, given]) => {
    const key = publicKeyIn(given);
    if (key) return { key_id: keyId(key), label, public_key: key.toString("hex") };
    log("skill-trust", `this build has no key for ${label}, so none is pinned`);
    return [];
  });
}

async function readList(path: string): Promise<Record<string, unknown> | null> {
  try {
    return parseJsonObject(await readFile(path, "utf8"));
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code === "ENOENT") return { signers: [] };
    throw error;
  }
}

/** An entry pins a key by naming its id, or by holding it. */
function keyIdsOf(signer: unknown): string[] {
  if (!isJsonObject(signer)) return [];
  const key = publicKeyIn(signer.public_key);
  return [textOr(signer.key_id, "").trim().toLowerCase(), ...(key ? [keyId(key)] : [])];
}

/** 32 bytes, in hex or in base64. */
function publicKeyIn(value: unknown): Buffer | null {
  const text = textOr(value, "").trim();
  if (/^[0-9a-f]{64}$/i.test(text)) return Buffer.from(text, "hex");
  const bytes = Buffer.from(text, "base64");
  return bytes.length === 32 && bytes.toString("base64") === text ? bytes : null;
}

function keyId(key: Buffer): string {
  return sha256(key).slice(0, 16);
}

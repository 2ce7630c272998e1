// Makes an operator's key pair. As a command it writes the private half to a new file and prints the half for the build.
import { generateKeyPairSync, type KeyObject } from "node:crypto";
import { writeFileSync } from "node:fs";

interface OperatorKeyPair {
  /** As the build setting `watchtowerPublicKey` takes it. */
  publicKey: string;
  privateKey: KeyObject;
}

export function makeOperatorKeyPair(): OperatorKeyPair {
  const { publicKey, privateKey } = generateKeyPairSync("x25519");
  return { publicKey: publicKey.export({ format: "der", type: "spki" }).subarray(-32).toString("base64"), privateKey };
}

if (import.meta.main) {
  const [file] = process.argv.slice(2);
  if (!file) throw new Error("Name the file for the private key: npm run operator-key -- <file outside this folder>");
  const { publicKey, privateKey } = makeOperatorKeyPair();
  writeFileSync(file, privateKey.export({ format: "pem", type: "pkcs8" }), { flag: "wx", mode: 0o600 });
  console.log(`watchtowerPublicKey: "${publicKey}"`);
}

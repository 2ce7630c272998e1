// What tests package: release values without a placeholder, and the smallest runtime that is taken.
import { generateKeyPairSync } from "node:crypto";
import { mkdirSync, writeFileSync } from "node:fs";
import { dirname, join } from "node:path";
import { type BuildSettings, DEFAULTS } from "../../src/main/base/buildSettings.ts";
import { makeOperatorKeyPair } from "../operator/keyPair.ts";
import { packageFiles } from "../practice/engine/package.ts";

/** Made from the defaults, so that a new build setting is among them by itself. */
export function sampleValues(): BuildSettings {
  const filledIn = JSON.stringify(DEFAULTS, (_, value) =>
    typeof value === "string" ? value.replaceAll(".example", ".test").replace(/^$|PLACEHOLDER/, "sample") : value,
  );
  return {
    ...JSON.parse(filledIn),
    publisherDn: 'CN="Sample Maker, Inc.", O=Sample Maker, L=Montréal, S=Quebec, C=CA',
    watchtowerPublicKey: makeOperatorKeyPair().publicKey,
    cuaUpdatePublicKeyPem: generateKeyPairSync("ed25519").publicKey.export({ format: "pem", type: "spki" }),
  };
}

export function writeSampleRuntime(folder: string, interpreter: Buffer): void {
  const engine = Object.entries(packageFiles("0.3.50")).map(([name, text]) => [`corvane-cua/src/${name}`, text]);
  // Of the kinds that electron-builder leaves out of an archive.
  const libraries = { "site-packages/six/__pycache__/six.pyc": "compiled", "site-packages/numpy/.libs/blas.dll": "" };
  const files = { "python/python.exe": interpreter, ...Object.fromEntries(engine), ...libraries };
  for (const [name, content] of Object.entries<string | Buffer>(files)) {
    mkdirSync(dirname(join(folder, name)), { recursive: true });
    writeFileSync(join(folder, name), content);
  }
}

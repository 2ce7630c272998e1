import { beforeEach } from "vitest";
import { buildSettings } from "../../src/main/base/buildSettings.ts";
import { builtWith } from "../../test/support/builtWith.ts";
import { makeOperatorKeyPair } from "./keyPair.ts";
import { openBundle } from "./openBundle.ts";

/** Gives the program a key for the tests of one file. Answers how to open what it seals: each entry's text by its name. */
export function testOperator(): (bundle: Buffer) => Record<string, string> {
  const { publicKey, privateKey } = makeOperatorKeyPair();
  beforeEach(() => builtWith({ watchtowerPublicKey: publicKey }));
  return (bundle) => {
    const entries = openBundle(bundle, privateKey, buildSettings.bundleKeyLabel);
    return Object.fromEntries(entries.map(({ name, bytes }) => [name, bytes.toString()]));
  };
}

import { createHash } from "node:crypto";
import { makeOperatorKeyPair } from "../../../operator/keyPair.ts";
import { type OpenedEntry, openBundle } from "../../../operator/openBundle.ts";
import type { ServerArea } from "./route.ts";

/** What the page hears of a bundle that it has uploaded. */
export interface OpenedBundle {
  /** As a notice names it. */
  bundleId: string;
  files: { name: string; size: number }[];
}

/** The maker's support desk, which alone can open bundles. Its key lives as long as the server. */
export class SupportRoutes implements ServerArea {
  readonly #keys = makeOperatorKeyPair();
  readonly buildSettings = { watchtowerPublicKey: this.#keys.publicKey, bundleKeyLabel: "practice-bundle-label" };
  /** Every bundle that came, still sealed, by its file name. */
  readonly uploads = new Map<string, Buffer>();

  routes = {
    "POST /practice/bundles": async (request: Request) => {
      const fileName = new URL(request.url).searchParams.get("name") ?? "";
      const sealed = Buffer.from(await request.arrayBuffer());
      const files = this.open(sealed).map(({ name, bytes }) => ({ name, size: bytes.length }));
      this.uploads.set(fileName, sealed);
      const bundleId = `wtb_${createHash("sha256").update(fileName).digest("hex").slice(0, 32)}`;
      return Response.json({ bundleId, files } satisfies OpenedBundle);
    },
  };

  open(sealed: Buffer): OpenedEntry[] {
    return openBundle(sealed, this.#keys.privateKey, this.buildSettings.bundleKeyLabel);
  }
}

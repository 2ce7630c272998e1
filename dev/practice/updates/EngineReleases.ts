import { createHash, generateKeyPairSync, sign } from "node:crypto";
import { create, WriteEntry, type WriteEntryData } from "tar";
import { TARNEL_VERSION } from "../../../src/main/base/texts/version.ts";
import { semverGreater } from "../../../src/main/engine/version/semver.ts";
import { FIRST_ENGINE_VERSION } from "../engine/home.ts";
import { packageFiles, SELF_TEST_TOKEN, type SelfTest } from "../engine/package.ts";
import type { ServerArea } from "../webApp/routes/route.ts";
import { type DeliveryTrouble, deliver } from "./delivery.ts";

/** A sound engine, unless something here says otherwise. */
export interface EngineRelease {
  /** One above the last, when none is named. */
  version?: string;
  /** An engine that an earlier start of the practice has published may still run. */
  running?: string | null;
  selfTest?: SelfTest;
  /** Laid over the manifest before it is signed. */
  signed?: Record<string, unknown>;
  /** Laid over it afterwards. */
  changed?: Record<string, unknown>;
  signedByStranger?: boolean;
  /** Stands in the manifest's place. */
  manifestText?: string;
  /** More entries of the bundle, after the package's own. */
  entries?: WriteEntryData[];
  /** A file of the package that is left out. */
  without?: string;
  /** The bundle loses its second half before it is signed. */
  cutShort?: boolean;
  manifest?: DeliveryTrouble;
  bundle?: DeliveryTrouble;
}

/** Packs, signs and offers engines, as the maker does. Its keys live as long as the server. */
export class EngineReleases implements ServerArea {
  readonly #keys = generateKeyPairSync("ed25519");
  readonly #origin: string;
  readonly buildSettings;
  #version = FIRST_ENGINE_VERSION;
  #offered: Promise<{ release: EngineRelease; manifest: Buffer; bundle: Buffer }>;

  routes = {
    "GET /updates/cua/manifest.json": async (request: Request) => {
      const { manifest, release } = await this.#offered;
      return deliver(request, manifest, release.manifest);
    },
    "GET /updates/cua/bundle.tgz": async (request: Request) => {
      const { bundle, release } = await this.#offered;
      return deliver(request, bundle, release.bundle);
    },
  };

  constructor(origin: string) {
    this.#origin = origin;
    this.buildSettings = {
      cuaUpdateHost: new URL(origin).host,
      cuaUpdatePublicKeyPem: this.#keys.publicKey.export({ type: "spki", format: "pem" }).toString(),
      cuaSelfTestToken: SELF_TEST_TOKEN,
    };
    this.#offered = this.#pack(this.#version, {});
  }

  /** From now on this one is offered. Answers its version. */
  publish(release: EngineRelease = {}): string {
    if (release.running && semverGreater(release.running, this.#version)) this.#version = release.running;
    this.#version = release.version ?? versionAfter(this.#version);
    this.#offered = this.#pack(this.#version, release);
    return this.#version;
  }

  async #pack(version: string, release: EngineRelease) {
    const files = Object.entries(packageFiles(version, release.selfTest)).filter(([path]) => path !== release.without);
    const archive = create({ gzip: true, preservePaths: true }, [
      ...files.map(([path, text]) => new WriteEntry({ path, mode: 0o644 }, text)),
      ...(release.entries ?? []).map((entry) => new WriteEntry(entry, entry.type ? undefined : "more")),
    ]);
    const whole = Buffer.from(await new Response(archive).arrayBuffer());
    const bundle = release.cutShort ? whole.subarray(0, whole.length / 2) : whole;

    const sha256 = createHash("sha256").update(bundle).digest("hex");
    const signed = { schema: 1, version, engineApi: 1, minTarnelVersion: TARNEL_VERSION, sha256, ...release.signed };
    const lines = Object.entries(signed).map(([name, value]) => `${name}=${value}`);
    const { privateKey } = release.signedByStranger ? generateKeyPairSync("ed25519") : this.#keys;
    const manifest = JSON.stringify({
      ...signed,
      signature: sign(null, Buffer.from(lines.join("\n")), privateKey).toString("base64"),
      bundleUrl: `${this.#origin}/updates/cua/bundle.tgz`,
      releasedAt: new Date().toISOString(),
      notes: "- Finds the <b>new schedule</b> of Open Dental\n- Reads long notes to their end",
      ...release.changed,
    });
    // Tools of Windows put a byte order mark first.
    return { release, bundle, manifest: Buffer.from(release.manifestText ?? `\uFEFF${manifest}`) };
  }
}

export function versionAfter(version: string): string {
  return version.replace(/\d+$/, (last) => String(Number(last) + 1));
}

import { createHash } from "node:crypto";
import { rmSync } from "node:fs";
import { join } from "node:path";
import { dump } from "js-yaml";
import { TARNEL_VERSION } from "../../../src/main/base/texts/version.ts";
import type { SignatureReport } from "../../../src/main/platform/contract.ts";
import type { ServerArea } from "../webApp/routes/route.ts";
import { type DeliveryTrouble, deliver } from "./delivery.ts";
import { versionAfter } from "./EngineReleases.ts";
import { installerScript } from "./installer.ts";

const PUBLISHER = 'CN="Corvane Practice, Inc.", O=Corvane Practice, L=Toronto, S=Ontario, C=CA';
const ENGINE_PACKAGE = "cua-runtime/corvane-cua/src/corvane_cua";

/** A sound version, unless something here says otherwise. */
export interface ProgramRelease {
  /** One above the last, when none is named. */
  version?: string;
  critical?: boolean;
  /** Laid over what Windows would report of the installer. */
  signature?: Partial<SignatureReport>;
  /** Laid over the installer's entry in the channel file. */
  listed?: { url?: string; sha512?: string };
  /** Stands in the channel file's place. */
  channelText?: string;
  installer?: "installs nothing" | "brings no engine" | "can't be started";
  channel?: DeliveryTrouble;
  download?: DeliveryTrouble;
}

interface Offer {
  version: string;
  release: ProgramRelease;
}

/** The maker's feed of the program itself. It begins with the version that is installed. */
export class ProgramReleases implements ServerArea {
  readonly buildSettings;
  /** Where the program is installed, and how a version of it is built into a folder. */
  installation = { folder: "", pack: async (_resources: string, _version: string) => {} };

  readonly #builds: string;
  readonly #packed = new Map<string, Promise<void>>();
  /** The last one is offered. */
  readonly #offers: Offer[] = [{ version: TARNEL_VERSION, release: {} }];
  #highest = TARNEL_VERSION;

  routes = {
    "GET /updates/tarnel/latest.yml": (request: Request) => {
      const { release } = this.#offer;
      return deliver(request, Buffer.from(release.channelText ?? this.#channelFile(this.#offer)), release.channel);
    },
    "GET /updates/tarnel/installers/*": async (request: Request) => {
      const offer = this.#offer;
      await this.#pack(offer);
      return deliver(request, this.#script(offer), offer.release.download);
    },
  };

  constructor(origin: string, folder: string) {
    this.buildSettings = { appUpdateFeedUrl: `${origin}/updates/tarnel/`, publisherDn: PUBLISHER };
    this.#builds = join(folder, "builds");
  }

  /** From now on this one is offered. Answers its version. */
  publish(release: ProgramRelease = {}): string {
    if (!release.version) this.#highest = versionAfter(this.#highest);
    this.#offers.push({ version: release.version ?? this.#highest, release });
    return this.#offer.version;
  }

  /** The one before is offered again. Answers its version. */
  withdraw(): string {
    if (this.#offers.length > 1) this.#offers.pop();
    return this.#offer.version;
  }

  /** As a virus scanner does that mistrusts the engine. */
  damageRuntime(): void {
    rmSync(join(this.installation.folder, "resources", ENGINE_PACKAGE), { recursive: true, force: true });
  }

  get #offer(): Offer {
    return this.#offers.at(-1) as Offer;
  }

  #channelFile(offer: Offer): string {
    const { version, release } = offer;
    const script = this.#script(offer);
    const sha512 = createHash("sha512").update(script).digest("base64");
    return dump({
      version,
      files: [{ url: `installers/Tarnel-Setup-${version}.exe`, sha512, size: script.length, ...release.listed }],
      releaseNotes: "<p>Opens faster in the morning</p>\n- Keeps the window where it was",
      critical: release.critical,
    });
  }

  #script(offer: Offer): Buffer {
    const { version, release } = offer;
    const signature = { status: "Valid", subject: PUBLISHER, productVersion: version, ...release.signature };
    const build = release.installer === "installs nothing" ? null : this.#buildOf(offer);
    const script = installerScript(this.installation.folder, build, signature);
    return Buffer.from(release.installer === "can't be started" ? script.replace("/bin/sh", "/no/such/shell") : script);
  }

  /** Only when somebody downloads it: most programs in the practice never do. */
  async #pack(offer: Offer): Promise<void> {
    const build = this.#buildOf(offer);
    if (!this.#packed.has(build)) this.#packed.set(build, this.installation.pack(build, offer.version));
    await this.#packed.get(build);
    if (offer.release.installer === "brings no engine")
      rmSync(join(build, ENGINE_PACKAGE), { recursive: true, force: true });
  }

  #buildOf({ version, release }: Offer): string {
    return join(this.#builds, release.installer === "brings no engine" ? `${version}-without-engine` : version);
  }
}

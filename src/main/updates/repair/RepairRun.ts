/*
 * Reads the release feed and decides what a repair comes to: the same version is downloaded,
 * checked and passed to `Reinstall`, a newer one goes to the updater, and anything else is
 * declined. The work starts in the constructor and has two results. `announced` tells early what
 * is going to happen, while `completion` waits for the end, which for a reinstall can be hours
 * later. Failures are thrown as `Decline` from whichever step they occur in, and `#declined` turns
 * them into an outcome.
 */
import { messageOf } from "../../base/log.ts";
import { cmpSemver } from "../../engine/version/semver.ts";
import type { SignatureReport } from "../../platform/contract.ts";
import { parseYaml } from "../installer/feed.ts";
import { channelFileUrl, type FeedConfig, type FeedRelease, parseLatestYml } from "../installer/release.ts";
import { signatureVerdict } from "../installer/signature.ts";
import {
  Decline,
  type DeclineReason,
  logRepair,
  type RepairOutcome,
  type RepairStartResult,
  repairIncident,
} from "./outcome.ts";
import { Reinstall, type ReinstallDeps, type RepairOrder } from "./Reinstall.ts";

export interface RepairRunDeps extends ReinstallDeps {
  feedConfig(): FeedConfig | null;
  fetchText(url: string): Promise<string>;
  updateNow(options: { skipIdle: boolean }): Promise<string>;
  download(installer: FeedRelease["installer"]): Promise<{ path: string; sha512: string; size: number }>;
  verifySignature(path: string): Promise<SignatureReport | null>;
}

type Announcement = Omit<RepairStartResult, "completion" | "runningVersion">;

/** One repair, from the feed to an installer that may be run. A newer version on the feed is the updater's matter. */
export class RepairRun {
  /** Neither rejects. */
  readonly announced: Promise<RepairStartResult>;
  readonly completion: Promise<RepairOutcome>;
  readonly reinstall: Reinstall;

  readonly #deps: RepairRunDeps;
  readonly #order: RepairOrder;
  /** Only the first counts. */
  readonly #announce: (announcement: Announcement) => void;
  /**
   * Unknown until the feed has been read; a decline before that names no versions.
   */
  #feedVersion: string | undefined;

  constructor(deps: RepairRunDeps, order: RepairOrder) {
    const { promise, resolve } = Promise.withResolvers<Announcement>();
    this.#deps = deps;
    this.#order = order;
    this.#announce = resolve;
    this.reinstall = new Reinstall(deps, order);
    // `#run` starts right here and runs up to its first await, so the fields above have to be set
    // before this line.
    this.completion = this.#run().catch((error) => this.#declined(error));
    this.announced = promise.then((said) => ({
      ...said,
      runningVersion: deps.appVersion,
      completion: this.completion,
    }));
  }

  async #run(): Promise<RepairOutcome> {
    const release = await this.#readFeed();
    const feedVersion = release.version;
    this.#feedVersion = feedVersion;
    // The strings are compared first. Two that differ but rank equal give "feed_version_mismatch",
    // as neither a reinstall nor an update would fit.
    if (feedVersion !== this.#deps.appVersion) {
      const rank = cmpSemver(feedVersion, this.#deps.appVersion);
      if (rank <= 0) throw new Decline(rank < 0 ? "feed_older" : "feed_version_mismatch");
      await this.#handToUpdater(feedVersion);
      return { outcome: "update_handed_off", feedVersion };
    }
    const summary = `reinstalling ${feedVersion}: downloading; installs at the next idle moment`;
    // Said before the download, so the caller needn't wait for it. A decline from here on shows in
    // `completion` alone, since the announcement is already settled.
    this.#announce({ state: "reinstalling", feedVersion, summary });
    // The download and its checks end before the waiting begins. The hash passed on is the feed's,
    // and `Reinstall` compares the file with it again.
    await this.reinstall.atSafeMoment({ path: await this.#fetchInstaller(release), sha512: release.installer.sha512 });
    return { outcome: "installer_spawned", feedVersion };
  }

  async #readFeed(): Promise<FeedRelease> {
    const feed = this.#deps.feedConfig();
    if (!feed) throw new Decline("feed_unconfigured");
    // The three failures here keep their own reasons: no feed set up, no reply from it, and a
    // reply that can't be read as a release.
    const text = await this.#deps.fetchText(channelFileUrl(feed, Date.now())).catch(declineAs("feed_unreachable"));
    const release = parseLatestYml(parseYaml(text), feed.baseUrl);
    if (!release) throw new Decline("feed_invalid");
    return release;
  }

  async #handToUpdater(feedVersion: string): Promise<void> {
    const { updateNow, report, appVersion } = this.#deps;
    const skipIdle = this.#order.trigger === "remote";
    const said = (await updateNow({ skipIdle }).catch(declineAs("update_failed"))).slice(0, 240);
    // The updater reports in prose, so its opening words decide: "check failed: offline" declines,
    // while any other text counts as handed over.
    if (/^(?:disabled|check failed)/.test(said)) throw new Decline("update_failed", said);
    report(repairIncident("runtime_repair_started", "update_newer"));
    logRepair(`feed has ${feedVersion} (running ${appVersion}) — handed to the updater: ${said}`);
    this.#announce({ state: "update", feedVersion, summary: `newer ${feedVersion} on the feed — updater: ${said}` });
  }

  async #fetchInstaller({ version, installer }: FeedRelease): Promise<string> {
    const { download, verifySignature, discardDownload } = this.#deps;
    const { path, sha512, size } = await download(installer).catch(declineAs("download_failed"));
    // A feed that gives no size has the size compared with itself, which passes; the hash is
    // compared in any case.
    if (sha512 !== installer.sha512 || size !== (installer.size ?? size)) {
      discardDownload(path);
      throw new Decline("hash_mismatch");
    }
    // A check that throws counts as no report. Unless the verdict is "ok", the download is
    // discarded, so a later repair can't pick it up.
    const report = await verifySignature(path).catch(() => null);
    const verdict = signatureVerdict(report, version);
    if (verdict !== "ok") {
      discardDownload(path);
      throw new Decline(verdict, report ? `status ${report.status}` : "no verdict");
    }
    logRepair(`installer ${installer.fileName} verified (sha512 + signature + version)`);
    return path;
  }

  #declined(error: unknown): RepairOutcome {
    // An unexpected error is logged and announced as internal, without a reason or an incident. A
    // `Decline` tells the report itself.
    if (!(error instanceof Decline)) {
      logRepair(`repair failed: ${messageOf(error).slice(0, 160)}`);
      this.#announce({ state: "declined", summary: "declined: internal" });
      return { outcome: "declined" };
    }
    error.tell(this.#deps.report);
    const { reason } = error;
    const feedVersion = this.#feedVersion;
    const versions = feedVersion ? ` (feed ${feedVersion}, running ${this.#deps.appVersion})` : "";
    this.#announce({ state: "declined", reason, feedVersion, summary: `declined: ${reason}${versions}` });
    return { outcome: "declined", reason, feedVersion };
  }
}

/**
 * Makes a `catch` handler that throws in its turn. Its type `never` leaves the awaited value with
 * the type it has on success.
 */
function declineAs(reason: DeclineReason): (error: unknown) => never {
  return (error) => {
    throw new Decline(reason, messageOf(error).slice(0, 120));
  };
}

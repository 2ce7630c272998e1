import { log, messageOf } from "../../base/log.ts";
import { TARNEL_VERSION } from "../../base/texts/version.ts";
import { semverGreater } from "../../engine/version/semver.ts";
import { reportWatchtowerIncident } from "../../watchtower/incidents/reportIncident.ts";
import { sha512OfFile } from "../installer/sha512.ts";
import type { FeedOffer } from "./feedClient.ts";
import type { InstallLanes } from "./InstallLanes.ts";
import { downloadBackoffMultiplier, isCriticalUpdate, pollHoursToMs } from "./policy.ts";
import { normalizeReleaseNotes, writeWhatsNew } from "./whatsNew.ts";

/** For how long a person's "update now" waits for the download. */
const HUMAN_APPLY_ARM_TTL_MS = 60 * 60_000;

const LANE_ANSWERS = {
  installing: "; installing now",
  after_appointment: "; installs when the appointment ends",
  waiting: "; installs when Corvane is free",
  disk_full: "; installs when the disk has room",
  not_staged: "",
};

export function pollIntervalMs(): number {
  return pollHoursToMs(process.env.CORVANE_APP_UPDATE_CHECK_HOURS);
}

/** Keeps what is staged in the lanes in step with the feed. One check and one download run at a time. */
export class FeedWatch {
  readonly #lanes: InstallLanes;
  readonly #checkFeed: () => Promise<FeedOffer>;
  #checking: Promise<FeedOffer> | null = null;
  #download: { offer: FeedOffer; stop: AbortController; ended: Promise<void> } | null = null;
  #installer = { path: "", sha512: "" };
  #humanApplyArmedAt: number | null = null;
  #downloadFailures = 0;
  #nextCheckAllowedAt = 0;

  constructor(lanes: InstallLanes, checkFeed: () => Promise<FeedOffer>) {
    this.#lanes = lanes;
    this.#checkFeed = checkFeed;
  }

  get installerPath(): string {
    return this.#installer.path;
  }

  /** It may have lain in a folder that anybody's program can write for many hours. */
  async installerIsAsChecked(): Promise<boolean> {
    const { path, sha512 } = this.#installer;
    return (await sha512OfFile(path)) === sha512;
  }

  /** The periodic check, which rests after failed downloads. */
  async poll(): Promise<void> {
    const restMs = this.#nextCheckAllowedAt - Date.now();
    if (restMs <= 0) return void (await this.#check().catch((error) => say(`check failed: ${messageOf(error)}`)));
    const minutes = Math.max(1, Math.round(restMs / 60_000));
    say(`check skipped — backing off after ${this.#downloadFailures} download failure(s), retrying in ${minutes}min`);
  }

  /** Answers one line on what was found and what comes of it. */
  async checkNow(byPerson: boolean): Promise<string> {
    const { summary, downloading } = await this.#check().then(
      ({ version, isAvailable }) => ({ summary: `checked: latest ${version}`, downloading: isAvailable }),
      (error) => ({ summary: `check failed: ${messageOf(error).slice(0, 200)}`, downloading: false }),
    );
    const { staged } = this.#lanes;
    if (staged) {
      const when = byPerson ? LANE_ANSWERS[this.#lanes.requestNow("human")] : "; installs overnight";
      return `${summary}; staged ${staged.version}${staged.critical ? " (critical)" : ""}${when}`;
    }
    if (!downloading) return summary;
    if (byPerson) this.#humanApplyArmedAt = Date.now();
    return `${summary}; downloading — ${byPerson ? "will apply when staged" : "installs overnight"}`;
  }

  #check(): Promise<FeedOffer> {
    this.#checking ??= this.#checkFeed()
      .then((offer) => this.#follow(offer))
      .catch((error) => {
        reportFailure(error);
        throw error;
      })
      .finally(() => {
        this.#checking = null;
      });
    return this.#checking;
  }

  /** A release that the feed no longer names is withdrawn: it is neither installed nor downloaded to its end. */
  #follow(offer: FeedOffer): FeedOffer {
    const { version, installer, isAvailable } = offer;
    say(isAvailable ? `available: ${version}` : "up to date");
    // Another installer of the same version is downloaded into the staged one's place, and lies there before its check.
    if (this.#lanes.staged?.version !== version || this.#installer.sha512 !== installer.sha512) {
      const wasRequested = this.#lanes.unstage(`superseded by ${version}`);
      if (wasRequested && semverGreater(version, TARNEL_VERSION)) this.#humanApplyArmedAt = Date.now();
    }

    const earlier = this.#download;
    const isSame = earlier?.offer.version === version && earlier.offer.installer.sha512 === installer.sha512;
    if (isSame && !earlier.stop.signal.aborted) return offer;
    earlier?.stop.abort();
    if (!isAvailable) return offer;
    const stop = new AbortController();
    this.#download = { offer, stop, ended: this.#fetch(offer, stop, earlier?.ended) };
    return offer;
  }

  async #fetch(offer: FeedOffer, stop: AbortController, earlierEnded?: Promise<void>): Promise<void> {
    try {
      // Both would write into one folder.
      await earlierEnded;
      const path = await offer.download(stop.signal);
      if (!stop.signal.aborted) this.#stage(offer, path);
    } catch (error) {
      if (!stop.signal.aborted) this.#backOff(error);
    } finally {
      if (this.#download?.stop === stop) this.#download = null;
    }
  }

  #stage({ version, installer, info }: FeedOffer, path: string): void {
    this.#downloadFailures = 0;
    this.#nextCheckAllowedAt = 0;
    if (!semverGreater(version, TARNEL_VERSION)) {
      say(`ignoring downloaded ${version} — not newer than running ${TARNEL_VERSION}`);
      return;
    }
    const critical = isCriticalUpdate(info);
    const [kind, when] = critical ? ["critical", "01:00-05:00"] : ["normal", "01:00-05:00, idle desk"];
    say(`downloaded ${version} (${kind}) — installs overnight (${when}) or when a person presses Update now`);
    keepNews(version, info.releaseNotes);
    this.#installer = { path, sha512: installer.sha512 };
    this.#lanes.stage(version, critical);

    const armedAt = this.#humanApplyArmedAt;
    this.#humanApplyArmedAt = null;
    if (armedAt !== null && Date.now() - armedAt <= HUMAN_APPLY_ARM_TTL_MS) this.#lanes.requestNow("human");
  }

  #backOff(error: unknown): void {
    reportFailure(error);
    this.#downloadFailures += 1;
    const waitMs = pollIntervalMs() * downloadBackoffMultiplier(this.#downloadFailures);
    this.#nextCheckAllowedAt = Date.now() + waitMs;
    const why = messageOf(error).slice(0, 200);
    say(
      `download failed (${this.#downloadFailures} in a row): ${why} — next check in ${Math.round(waitMs / 60_000)}min`,
    );
  }
}

function keepNews(toVersion: string, notes: unknown): void {
  try {
    writeWhatsNew({
      fromVersion: TARNEL_VERSION,
      toVersion,
      releaseNotes: normalizeReleaseNotes(notes),
      downloadedAt: new Date().toISOString(),
      installedAt: null,
      dismissed: false,
    });
  } catch (error) {
    say(`whats-new write failed: ${messageOf(error)}`);
  }
}

function reportFailure(error: unknown): void {
  say(`error: ${messageOf(error)}`);
  const exceptionClass = (error instanceof Error && error.name) || "Error";
  reportWatchtowerIncident({ source: "tarnel", errorCode: "update_failure", exceptionClass });
}

function say(line: string): void {
  log("app-update", line);
}

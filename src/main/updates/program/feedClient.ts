/**
 * electron-updater says whether the feed's version is one for this computer, and keeps its download across restarts.
 * Its own requests have no limit in time or size and can't be ended, so it goes our way to the network. Every check gets
 * a new client: an old one would join whatever hangs in it.
 */
import { join } from "node:path";
import { app } from "electron";
import { NsisUpdater, Provider, type ResolvedUpdateFileInfo, type UpdateInfo } from "electron-updater";
import type { ProviderRuntimeOptions } from "electron-updater/out/providers/Provider.js";
import { discardFiles } from "../../base/files/folders.ts";
import { TARNEL_VERSION } from "../../base/texts/version.ts";
import { desktop } from "../../platform/desktop.ts";
import { downloadToFile, feedConfig, fetchText, parseYaml } from "../installer/feed.ts";
import { appUpdatePath } from "../installer/folder.ts";
import { channelFileUrl, type FeedRelease, parseLatestYml } from "../installer/release.ts";
import { sha512OfFile } from "../installer/sha512.ts";
import { signatureVerdict } from "../installer/signature.ts";

/** A clinic's line may be slow. A download that stands still fails much sooner. */
const LONGEST_DOWNLOAD_MS = 12 * 3_600_000;

export interface FeedOffer extends FeedRelease {
  /** All that the channel file says. */
  info: UpdateInfo;
  /** Newer than the running version, and meant for this computer. */
  isAvailable: boolean;
  /** Answers the path of an installer that is the feed's and the maker's; any other is deleted. */
  download(signal: AbortSignal): Promise<string>;
}

export async function checkFeed(): Promise<FeedOffer> {
  const feed = feedConfig();
  if (!feed) throw new Error("no feed is configured");
  const info = parseYaml(await fetchText(channelFileUrl(feed, Date.now()))) as UpdateInfo;
  const release = parseLatestYml(info, feed.baseUrl);
  if (!release) throw new Error("the channel file names no acceptable installer");

  const client = clientFor(info, release);
  const isAvailable = (await client.checkForUpdates())?.isUpdateAvailable === true;
  async function download(signal: AbortSignal): Promise<string> {
    const limits = { timeoutMs: LONGEST_DOWNLOAD_MS, signal };
    const httpExecutor = { download: (url: URL, path: string) => downloadToFile(url.href, path, limits) };
    const [path = ""] = await Object.assign(client, { httpExecutor }).downloadUpdate();
    return path;
  }
  return { ...release, info, isAvailable, download: async (signal) => verified(await download(signal), release) };
}

/** Also what comes from the client's cache, which the client itself would take unsigned. */
async function verified(path: string, { version, installer }: FeedRelease): Promise<string> {
  const isWhole = (await sha512OfFile(path)) === installer.sha512;
  const verdict = isWhole ? signatureVerdict(await desktop().signatureReport(path), version) : "hash_mismatch";
  if (verdict === "ok") return path;
  discardFiles(path);
  throw new Error(`installer of ${version} refused: ${verdict}`);
}

function clientFor(info: UpdateInfo, { installer }: FeedRelease): NsisUpdater {
  const client = new NsisUpdater(null, {
    version: TARNEL_VERSION,
    name: "updater",
    isPackaged: true,
    appUpdateConfigPath: join(process.resourcesPath, "app-update.yml"),
    userDataPath: appUpdatePath(),
    baseCachePath: appUpdatePath(),
    whenReady: () => app.whenReady(),
    // It installs nothing: see `quitToInstall`.
    relaunch() {},
    quit() {},
    onQuit() {},
  });
  client.logger = null;
  client.autoDownload = false;
  client.autoInstallOnAppQuit = false;
  client.allowDowngrade = false;
  client.disableDifferentialDownload = true;
  // Its own check starts PowerShell; `verified` takes its place.
  client.verifyUpdateCodeSignature = async () => null;

  class CheckedFeed extends Provider<UpdateInfo> {
    constructor(_options: unknown, _client: unknown, runtime: ProviderRuntimeOptions) {
      super(runtime);
    }
    async getLatestVersion(): Promise<UpdateInfo> {
      return info;
    }
    resolveFiles(): ResolvedUpdateFileInfo[] {
      return [{ url: new URL(installer.url), info: { url: installer.fileName, sha512: installer.sha512 } }];
    }
  }
  client.setFeedURL({ provider: "custom", updateProvider: CheckedFeed });
  return client;
}

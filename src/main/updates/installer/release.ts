// Which feed is asked, and which installer its channel file may name.
import { isJsonObject } from "../../../shared/json.ts";

export interface FeedConfig {
  /** Its path ends in "/". */
  baseUrl: string;
  channel: string;
}

export interface FeedRelease {
  version: string;
  installer: { url: string; fileName: string; sha512: string; size: number | null };
}

const CHANNEL_RE = /^[A-Za-z0-9._-]{1,64}$/;
const SEMVER_RE = /^\d+\.\d+\.\d+(?:[-+][0-9A-Za-z.+-]{1,64})?$/;
const INSTALLER_NAME_RE = /^[A-Za-z0-9._-]{1,128}\.exe$/i;
const SHA512_B64_RE = /^[A-Za-z0-9+/]{86}==$/;

/** An override that is no address gives no feed: whoever set it doesn't want the packaged one. */
export function resolveFeedConfig(yml: unknown, override?: string): FeedConfig | null {
  if (override?.trim()) return feedAt(override.trim(), "latest");
  if (!isJsonObject(yml) || yml.provider !== "generic" || typeof yml.url !== "string") return null;
  return feedAt(yml.url, typeof yml.channel === "string" && CHANNEL_RE.test(yml.channel) ? yml.channel : "latest");
}

export function channelFileUrl({ baseUrl, channel }: FeedConfig, now: number): string {
  const url = new URL(`${channel}.yml`, baseUrl);
  url.search = new URL(baseUrl).search || `noCache=${now.toString(32)}`;
  return url.href;
}

/** The first executable decides alone: a feed that names a strange one isn't searched for a better. */
export function parseLatestYml(doc: unknown, baseUrl: string): FeedRelease | null {
  if (!isJsonObject(doc) || typeof doc.version !== "string" || !SEMVER_RE.test(doc.version)) return null;
  const listed = Array.isArray(doc.files) ? doc.files.filter(isJsonObject) : [];
  const candidates: Record<string, unknown>[] = listed.length > 0 ? listed : [{ url: doc.path, sha512: doc.sha512 }];
  for (const { url: named, sha512, size } of candidates) {
    const url = typeof named === "string" && named !== "" && named.length <= 512 ? URL.parse(named, baseUrl) : null;
    if (!url?.pathname.toLowerCase().endsWith(".exe")) continue;
    const fileName = lastSegment(url);
    if (url.origin !== URL.parse(baseUrl)?.origin || !INSTALLER_NAME_RE.test(fileName)) return null;
    if (typeof sha512 !== "string" || !SHA512_B64_RE.test(sha512)) return null;
    const isSize = typeof size === "number" && Number.isInteger(size) && size > 0;
    return { version: doc.version, installer: { url: url.href, fileName, sha512, size: isSize ? size : null } };
  }
  return null;
}

function feedAt(address: string, channel: string): FeedConfig | null {
  const url = URL.parse(address);
  if (url?.protocol !== "https:" && url?.protocol !== "http:") return null;
  if (!url.pathname.endsWith("/")) url.pathname += "/";
  return { baseUrl: url.href, channel };
}

function lastSegment(url: URL): string {
  try {
    return decodeURIComponent(url.pathname.split("/").at(-1) ?? "");
  } catch {
    return "";
  }
}

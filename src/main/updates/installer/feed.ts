// The way to the maker's feed, for updates and repairs alike. Whatever comes from it has a limit in time and in size.
import { createHash } from "node:crypto";
import { readFileSync } from "node:fs";
import { mkdir, writeFile } from "node:fs/promises";
import { dirname, join } from "node:path";
import { text as asText } from "node:stream/consumers";
import { load } from "js-yaml";
import { discardFiles } from "../../base/files/folders.ts";
import { renameWhenFree } from "../../base/files/wholeFile.ts";
import { type HttpOptions, httpRequest } from "../../base/http.ts";
import { type FeedConfig, resolveFeedConfig } from "./release.ts";

const FEED_TIMEOUT_MS = 30_000;
const MAX_CHANNEL_FILE_BYTES = 64 * 1024;
const MAX_INSTALLER_BYTES = 1024 ** 3;
const DOWNLOAD_STALL_MS = 5 * 60_000;

export function feedConfig(): FeedConfig | null {
  return resolveFeedConfig(packagedFeedFile(), process.env.CORVANE_APP_UPDATE_URL);
}

export async function fetchText(url: string): Promise<string> {
  return await asText(bodyOf(url, MAX_CHANNEL_FILE_BYTES, { timeoutMs: FEED_TIMEOUT_MS }));
}

/** Null for a text that is no YAML, is nested without end, or repeats its own parts: a line may then stand for gigabytes. */
export function parseYaml(text: string): unknown {
  try {
    return load(text, { listener: refuseAnchors });
  } catch {
    return null;
  }
}

function refuseAnchors(_event: string, { anchorMap }: { anchorMap: object }): void {
  if (Object.keys(anchorMap).length > 0) throw new Error("the text repeats its own parts");
}

/** Leaves the whole file or none. It also fails when no byte comes for five minutes. */
export async function downloadToFile(
  url: string,
  destination: string,
  { timeoutMs, signal, maxBytes = MAX_INSTALLER_BYTES }: { timeoutMs: number; signal?: AbortSignal; maxBytes?: number },
): Promise<{ sha512: string; size: number }> {
  const part = `${destination}.part`;
  const hash = createHash("sha512");
  let size = 0;
  const ended = new AbortController();
  const stall = setTimeout(() => ended.abort(new Error("download stalled")), DOWNLOAD_STALL_MS).unref();

  async function* counted() {
    const either = AbortSignal.any(signal ? [ended.signal, signal] : [ended.signal]);
    for await (const chunk of bodyOf(url, maxBytes, { timeoutMs, signal: either })) {
      stall.refresh();
      hash.update(chunk);
      size += chunk.length;
      yield chunk;
    }
  }

  try {
    await mkdir(dirname(destination), { recursive: true });
    await writeFile(part, counted(), { mode: 0o700 });
    await renameWhenFree(part, destination, signal);
    return { sha512: hash.digest("base64"), size };
  } catch (error) {
    // Of a body that was ended Electron says only that it was.
    throw ended.signal.aborted ? ended.signal.reason : error;
  } finally {
    clearTimeout(stall);
    ended.abort();
    discardFiles(part);
  }
}

async function* bodyOf(url: string, maxBytes: number, options: HttpOptions): AsyncGenerator<Uint8Array> {
  const { ok, status, body } = await httpRequest(url, options);
  if (!ok) {
    await body?.cancel();
    throw new Error(`http_${status}`);
  }
  if (!body) throw new Error("no_body");
  let size = 0;
  for await (const chunk of body) {
    size += chunk.length;
    if (size > maxBytes) throw new Error("too_large");
    yield chunk;
  }
}

function packagedFeedFile(): unknown {
  try {
    return parseYaml(readFileSync(join(process.resourcesPath, "app-update.yml"), "utf8"));
  } catch {
    return null;
  }
}

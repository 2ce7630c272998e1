// Seals a folder into a file, piece by piece: a long run's screens in one piece would hold up Esc and the pause.
import { randomBytes } from "node:crypto";
import { constants, createWriteStream } from "node:fs";
import { mkdir, open, readdir } from "node:fs/promises";
import { dirname, join } from "node:path";
import { pipeline } from "node:stream/promises";
import { discardFiles } from "../../base/files/folders.ts";
import { renameWhenFree } from "../../base/files/wholeFile.ts";
import { beginSeal, entryHead, type Seal, type SealOptions } from "./format.ts";

interface SealCounts {
  files: number;
  plaintextBytes: number;
  sealedBytes: number;
}

/** How a bundle's name ends while it is being written. */
export const DRAFT_RE = /\.[0-9a-f]{16}\.tmp$/;

const PIECE_BYTES = 1024 * 1024;
const ATTEMPTS = 3;

/** The bundle is there whole or not at all. Links are never followed. */
export async function sealDirectory(
  folder: string,
  outputFile: string,
  options: SealOptions = {},
): Promise<SealCounts> {
  for (let attempt = 1; ; attempt += 1) {
    try {
      return await writeBundle(folder, outputFile, beginSeal(options.operatorKey));
    } catch (error) {
      if (!(error instanceof ShrankError) || attempt === ATTEMPTS) throw error;
    }
  }
}

/** A file has fewer bytes than the bundle has already promised for it: the seal must begin again. */
class ShrankError extends Error {}

async function writeBundle(folder: string, outputFile: string, seal: Seal): Promise<SealCounts> {
  const counts = { files: 0, plaintextBytes: 0 };
  const room = Buffer.allocUnsafe(PIECE_BYTES);
  async function* sealedPieces() {
    yield seal.header;
    for await (const name of filesIn(folder)) {
      for await (const piece of entryPieces(folder, name, room, counts)) yield seal.encrypt(piece);
    }
    yield seal.end();
  }

  await mkdir(dirname(outputFile), { recursive: true });
  const draft = `${outputFile}.${randomBytes(8).toString("hex")}.tmp`;
  try {
    const output = createWriteStream(draft, { flags: "wx", mode: 0o600, highWaterMark: 4 * PIECE_BYTES, flush: true });
    await pipeline(sealedPieces, output).finally(() => closed(output));
    await renameWhenFree(draft, outputFile);
    return { ...counts, sealedBytes: output.bytesWritten };
  } catch (error) {
    discardFiles(draft);
    throw error;
  }
}

/** A failed pipeline answers before its file is closed, or even opened; only then can the file be deleted. */
function closed(output: ReturnType<typeof createWriteStream>): Promise<void> {
  return new Promise((resolve) => (output.closed ? resolve() : output.once("close", resolve)));
}

/** The names of the regular files, depth first and in the order of their code units. */
async function* filesIn(folder: string, prefix = ""): AsyncGenerator<string> {
  const listing = readdir(join(folder, prefix), { withFileTypes: true });
  const entries = (await (prefix ? listing.catch(nullWhenGone) : listing)) ?? [];
  for (const entry of entries.sort((a, b) => (a.name < b.name ? -1 : 1))) {
    if (entry.isDirectory()) yield* filesIn(folder, `${prefix}${entry.name}/`);
    else if (entry.isFile()) yield prefix + entry.name;
  }
}

/** One file's entry, as long as the file is when it is opened. Each piece lies in `room` until the next is asked for. */
async function* entryPieces(
  folder: string,
  name: string,
  room: Buffer,
  counts: Omit<SealCounts, "sealedBytes">,
): AsyncGenerator<Buffer> {
  const file = await open(join(folder, name), constants.O_RDONLY | constants.O_NOFOLLOW).catch(nullWhenGone);
  if (!file) return;
  try {
    const { size } = await file.stat();
    yield entryHead(name, size);
    for (let at = 0; at < size; ) {
      const { bytesRead } = await file.read(room, 0, Math.min(room.length, size - at), at);
      if (bytesRead === 0) throw new ShrankError("a file kept shrinking while it was sealed");
      at += bytesRead;
      yield room.subarray(0, bytesRead);
    }
    counts.files += 1;
    counts.plaintextBytes += size;
  } finally {
    await file.close();
  }
}

/** What has vanished since it was listed, or has become a link, is left out. */
function nullWhenGone(error: NodeJS.ErrnoException): null {
  if (error.code === "ENOENT" || error.code === "ELOOP") return null;
  throw error;
}

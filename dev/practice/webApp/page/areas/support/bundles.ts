import { byId } from "../../../../../../src/pages/shared/page.ts";
import type { BundleReadyPayload } from "../../../../../../src/shared/channels/upkeep/watchtower.ts";
import type { OpenedBundle } from "../../../routes/support.ts";
import type { Area } from "../../Area.ts";
import { element, row, say, sayingFailure, tarnel } from "../../parts.ts";

/** The pieces that have come so far, by the command that asked for their bundle. */
const arriving = new Map<string, Uint8Array<ArrayBuffer>[]>();

/** Joins the pieces of sealed bundles, uploads them, and shows what the maker finds inside. */
export function bundles(area: Area): void {
  area.section(`
    <h2>Bundles, as the maker opens them</h2>
    <p id="bundle-status" role="status">None has come.</p>
    <div id="bundles"></div>`);
  tarnel.onWatchtowerBundleReady((piece) => void sayingFailure(byId("bundle-status"), () => takePiece(piece)));
}

export function shortBundleId(bundleId: string): string {
  return `${bundleId.slice(0, 12)}…`;
}

async function takePiece({ commandId, fileName, dataB64, chunkIndex = 0, chunkCount = 1 }: BundleReadyPayload) {
  const pieces = arriving.get(commandId) ?? [];
  arriving.delete(commandId);
  if (chunkIndex !== pieces.length) throw new Error(`A piece of ${fileName} is missing.`);
  pieces.push(decode(dataB64));
  if (pieces.length < chunkCount) {
    arriving.set(commandId, pieces);
    return;
  }
  const address = `/practice/bundles?name=${encodeURIComponent(fileName)}`;
  const response = await fetch(address, { method: "POST", body: new Blob(pieces) });
  if (!response.ok) throw new Error(`${fileName} was refused: ${await response.text()}`);
  showBundle(await response.json());
  say(byId("bundle-status"), `${fileName} came ${chunkCount > 1 ? `in ${chunkCount} pieces` : "whole"}.`);
}

function showBundle({ bundleId, files }: OpenedBundle): void {
  const head = element("tr", element("th", `In ${shortBundleId(bundleId)}`), element("th", "Bytes"));
  const rows = files.map(({ name, size }) => row(name, size.toLocaleString("en")));
  const table = element("table", element("thead", head), element("tbody", ...rows));
  table.style.tableLayout = "fixed";
  byId("bundles").prepend(table);
}

function decode(base64: string): Uint8Array<ArrayBuffer> {
  const text = atob(base64);
  return new Uint8Array(text.length).map((_, at) => text.charCodeAt(at));
}

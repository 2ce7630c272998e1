// Draws icon.ico anew from the mark on the overlay's card: `npx node dev/release/drawIcon.ts`, when the mark has changed.
import { readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { startBrowser } from "../gallery/openOverlay.ts";

/** What Windows asks for in title bars, on the taskbar and on the desktop, at its usual scalings. */
const SIZES = [16, 20, 24, 32, 40, 48, 64, 256];

const pageFile = (name: string) => readFileSync(join(import.meta.dirname, "../../src/pages", name), "utf8");
const [mark] = /<symbol id="corvane-mark".*?<\/symbol>/s.exec(pageFile("overlay/overlay.html")) ?? [];
if (!mark) throw new Error("The overlay's page has no mark.");

await using browser = await startBrowser();
const page = await browser.newPage();
await page.setContent(`<style>${pageFile("shared/palette.css")} body { margin: 0 } svg { display: block }</style>
  <svg viewBox="0 0 32 32" fill="currentColor" style="color: var(--cream)">${mark}
    <rect width="32" height="32" rx="7" fill="var(--accent)" />
    <use href="#corvane-mark" x="4" y="4" width="24" height="24" />
  </svg>`);
const pictures: Picture[] = [];
for (const size of SIZES) {
  await page.setViewportSize({ width: size, height: size });
  pictures.push({ size, png: await page.screenshot({ omitBackground: true }) });
}
writeFileSync(join(import.meta.dirname, "icon.ico"), iconFile(pictures));

interface Picture {
  size: number;
  png: Buffer;
}

/** A count, an entry of 16 bytes for each picture, and the pictures. */
function iconFile(pictures: Picture[]): Buffer {
  const head = Buffer.of(0, 0, 1, 0, pictures.length, 0);
  let offset = head.length + 16 * pictures.length;
  const entries = pictures.map(({ size, png }) => {
    const entry = Buffer.alloc(16);
    entry.set([size % 256, size % 256, 0, 0, 1, 0, 32, 0]);
    entry.writeUInt32LE(png.length, 8);
    entry.writeUInt32LE(offset, 12);
    offset += png.length;
    return entry;
  });
  return Buffer.concat([head, ...entries, ...pictures.map(({ png }) => png)]);
}

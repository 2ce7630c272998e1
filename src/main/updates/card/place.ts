// Where the update card stands, and what lies under it there.
import { type Rectangle, type Size, screen } from "electron";
import type { UpdateCardPaint } from "../../../shared/updateCard.ts";
import { grabDisplay } from "../../overlay/glass/pictures.ts";
import { windowOf } from "../../webApp/windows.ts";

const UPDATE_CARD_SIZE = { width: 420, height: 104 };
const UPDATE_CARD_MARGIN_PX = 16;
const SAMPLE_ROWS = 4;
const SAMPLE_COLS = 12;

export function placeNow(): Rectangle {
  const snippet = windowOf("snippet");
  const { workArea } = screen.getPrimaryDisplay();
  return updateCardBounds(workArea, UPDATE_CARD_SIZE, snippet?.isVisible() ? snippet.getBounds() : null);
}

/** The lower right corner, or above what is in the way there. */
export function updateCardBounds(area: Rectangle, { width, height }: Size, avoid: Rectangle | null): Rectangle {
  const x = Math.round(area.x + area.width - width - UPDATE_CARD_MARGIN_PX);
  const y = Math.round(area.y + area.height - height - UPDATE_CARD_MARGIN_PX);
  const overlaps =
    avoid && x < avoid.x + avoid.width && avoid.x < x + width && y < avoid.y + avoid.height && avoid.y < y + height;
  if (!overlaps) return { x, y, width, height };
  return { x, y: Math.max(area.y + UPDATE_CARD_MARGIN_PX, avoid.y - height - UPDATE_CARD_MARGIN_PX), width, height };
}

/** A grid of the screen's colours; null when there is no picture. The picture itself goes nowhere. */
export async function sampleUnder(card: Rectangle): Promise<UpdateCardPaint["rows"]> {
  const display = screen.getPrimaryDisplay();
  const { bounds } = display;
  const quarter = (length: number) => Math.max(1, Math.round(length / 4));
  const picture = await grabDisplay(display, { width: quarter(bounds.width), height: quarter(bounds.height) });
  if (!picture) return null;
  const { width, height } = picture.getSize();
  const bgra = picture.toBitmap();
  const pixelAt = (share: number, pixels: number) => Math.max(0, Math.min(pixels - 1, Math.floor(share * pixels)));

  return Array.from({ length: SAMPLE_ROWS }, (_, row) =>
    Array.from({ length: SAMPLE_COLS }, (_, column) => {
      const x = card.x - bounds.x + ((column + 0.5) / SAMPLE_COLS) * card.width;
      const y = card.y - bounds.y + ((row + 0.5) / SAMPLE_ROWS) * card.height;
      const at = 4 * (pixelAt(y / bounds.height, height) * width + pixelAt(x / bounds.width, width));
      return [bgra[at + 2] ?? 255, bgra[at + 1] ?? 255, bgra[at] ?? 255];
    }),
  );
}

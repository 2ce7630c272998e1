// What every picture for the glass needs: taking it, telling a blank one, and finding its place in the window.
import {
  type BrowserWindow,
  type Display,
  desktopCapturer,
  type NativeImage,
  nativeImage,
  type Size,
  screen,
} from "electron";
import { BLANK_JPEG_MAX_BYTES, bitmapLooksBlank, blankProbeSize } from "../../../shared/chrome/blankFrame.ts";
import {
  type DisplayGeometry,
  physicalRectToOverlayLocal,
  pickDisplayForPhysicalRect,
  type Rect,
} from "../../../shared/chrome/chromeGeometry.ts";
import { currentOverlayGeneration } from "../current.ts";
import { type BlankLane, noteHudBlankFrames } from "../trace/hudDiagnostics.ts";
import { hudTrace } from "../trace/hudTrace.ts";
import { toPhysical } from "../window/bounds.ts";

/** The generation in which a lane's blank picture was last told of. */
const blankToldIn = new Map<BlankLane, number>();

/** One display as it is now, without protected windows. Never another display's picture: null then. */
export async function grabDisplay(display: Display, thumbnailSize: Size): Promise<NativeImage | null> {
  const sources = await desktopCapturer.getSources({ types: ["screen"], thumbnailSize });
  const source = sources.find(({ display_id }) => display_id === String(display.id) || sources.length === 1);
  return source && !source.thumbnail.isEmpty() ? source.thumbnail : null;
}

export function isJpeg(bytes: Buffer): boolean {
  return bytes.length >= 4 && bytes[0] === 0xff && bytes[1] === 0xd8;
}

export function jpegDataUrl(jpeg: Buffer): string {
  return `data:image/jpeg;base64,${jpeg.toString("base64")}`;
}

export function nativeImageLooksBlank(image: NativeImage): boolean {
  if (image.isEmpty()) return false;
  const { width, height } = image.getSize();
  const probe = blankProbeSize(width, height);
  return bitmapLooksBlank(image.resize({ ...probe, quality: "good" }).toBitmap(), probe.width, probe.height);
}

export function jpegLooksBlank(jpeg: Buffer): boolean {
  return jpeg.length <= BLANK_JPEG_MAX_BYTES && nativeImageLooksBlank(nativeImage.createFromBuffer(jpeg));
}

/** Every blank picture is counted; the first of an owner's is told. */
export function noteBlankBackdrop(lane: BlankLane, n = 1): void {
  noteHudBlankFrames(lane, n);
  if (blankToldIn.get(lane) === currentOverlayGeneration()) return;
  blankToldIn.set(lane, currentOverlayGeneration());
  hudTrace("hud", `backdrop ${lane}=blank`);
}

/** Where a rectangle of physical screen pixels lies for the window's page; null when it is on no display. */
export function overlayLocalRect(window: BrowserWindow, physical: Rect): Rect | null {
  const display = pickDisplayForPhysicalRect(physical, displayGeometries());
  return display && physicalRectToOverlayLocal(physical, display, window.getBounds());
}

function displayGeometries(): DisplayGeometry[] {
  return screen.getAllDisplays().map(({ bounds }) => ({ dip: bounds, physical: toPhysical(null, bounds) }));
}

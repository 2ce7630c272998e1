// The agent's pointer in both looks and both modes, as large as for a person who has made theirs three times the size.
import type { Browser } from "playwright-core";
import { arrowWindowBounds, rendererApplyScript } from "../../src/main/overlay/pointer/pointerRules.ts";
import { openOverlay } from "./openOverlay.ts";

export const POINTER_GEOMETRY = arrowWindowBounds({ x: 0, y: 0 }, 3, 1);

export const pointerScenes: Record<string, string> = {
  contour: rendererApplyScript("driving", POINTER_GEOMETRY, "contour"),
  "contour, paused": rendererApplyScript("paused", POINTER_GEOMETRY, "contour"),
  costume: rendererApplyScript("driving", POINTER_GEOMETRY, "costume"),
  "costume, paused": rendererApplyScript("paused", POINTER_GEOMETRY, "costume"),
};

export async function photographPointer(browser: Browser, scene: string): Promise<Buffer> {
  const { page } = await openOverlay(browser, { viewport: POINTER_GEOMETRY, deviceScaleFactor: 2 }, "pointer");
  await page.evaluate(pointerScenes[scene] ?? "");
  return page.screenshot({ omitBackground: true, animations: "disabled" }).finally(() => page.context().close());
}

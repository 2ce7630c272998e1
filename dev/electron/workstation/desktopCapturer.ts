import { capturePicture } from "../desk/picture.ts";
import { nativeImage } from "./nativeImage.ts";
import { screen } from "./screen.ts";

/** Whole displays only, each as large as fits into the size that was asked for. */
export const desktopCapturer = {
  getSources: ({ thumbnailSize = { width: 150, height: 150 } }: Electron.SourcesOptions) =>
    Promise.all(
      screen.getAllDisplays().map(async (display) => {
        const { width, height } = display.size;
        const scale = Math.min(thumbnailSize.width / width, thumbnailSize.height / height);
        const jpeg = await capturePicture(display, {
          width: Math.round(width * scale),
          height: Math.round(height * scale),
        });
        return { display_id: String(display.id), thumbnail: nativeImage.createFromBuffer(jpeg) };
      }),
    ),
};

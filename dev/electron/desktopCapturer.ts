import { displayPicture } from "./desk/picture.ts";
import { type NativeImage, nativeImage } from "./NativeImage.ts";
import { screen } from "./screen.ts";

interface Source extends Pick<Electron.DesktopCapturerSource, "display_id" | "id" | "name"> {
  thumbnail: NativeImage;
}

/** What the program asks for as `desktopCapturer`: the displays, without windows that are protected from captures. */
export const desktopCapturer = {
  getSources({ types, thumbnailSize }: Electron.SourcesOptions): Promise<Source[]> {
    const { width, height } = thumbnailSize ?? { width: 150, height: 150 };
    const displays = types.includes("screen") ? screen.getAllDisplays() : [];
    return Promise.all(
      displays.map(async (display) => {
        const fits = Math.min(width, height * (display.size.width / display.size.height));
        return {
          id: `screen:${display.id}:0`,
          name: display.label,
          display_id: String(display.id),
          thumbnail: nativeImage.createFromBuffer(await displayPicture(display, { width: fits, captured: true })),
        };
      }),
    );
  },
};

import type { Page } from "playwright-core";

/** The text on the page that is hardest to read, over a white and over a black screen. */
export function lowestContrast(page: Page): Promise<{ text: string; contrast: number }> {
  return page.evaluate(() => {
    type Colour = [red: number, green: number, blue: number, alpha: number];
    const parse = (css: string): Colour => {
      const [red = 0, green = 0, blue = 0, alpha = 1] = (css.match(/[\d.]+(e-\d+)?/g) ?? []).map(Number);
      const scale = css.startsWith("color") ? 255 : 1;
      return [red * scale, green * scale, blue * scale, alpha];
    };
    const over = ([red, green, blue, alpha]: Colour, ground: Colour, strength = 1): Colour => {
      const mix = (top: number, under: number) => top * alpha * strength + under * (1 - alpha * strength);
      return [mix(red, ground[0]), mix(green, ground[1]), mix(blue, ground[2]), 1];
    };
    const luminance = (colour: Colour) => {
      const [red = 0, green = 0, blue = 0] = colour.map((value) => {
        const part = value / 255;
        return part <= 0.04045 ? part / 12.92 : ((part + 0.055) / 1.055) ** 2.4;
      });
      return 0.2126 * red + 0.7152 * green + 0.0722 * blue;
    };
    /** The colour that reaches the eye where the element lies, with or without ink on it. */
    const seen = (chain: CSSStyleDeclaration[], ink: Colour, ground: Colour): Colour => {
      const [style, ...inner] = chain;
      if (!style) return over(ink, ground);
      const painted = seen(inner, ink, over(parse(style.backgroundColor), ground));
      return over(painted, ground, Number(style.opacity));
    };

    let lowest = { text: "", contrast: 21 };
    const texts = document.createTreeWalker(document.body, NodeFilter.SHOW_TEXT);
    for (let node = texts.nextNode(); node; node = texts.nextNode()) {
      const element = node.parentElement;
      const text = node.textContent?.trim();
      const visible = element?.checkVisibility({ opacityProperty: true, visibilityProperty: true });
      if (!element || !text || !visible || element.closest(":disabled")) continue;
      const chain: CSSStyleDeclaration[] = [];
      for (let up: Element | null = element; up; up = up.parentElement) chain.unshift(getComputedStyle(up));
      const ink = parse(getComputedStyle(element).color);
      // In the frame around the display the card has no ground but the lift behind it.
      const behind = element.closest(".agent-mode #card") && document.getElementById("hud-lift");
      const lift = parse(behind ? getComputedStyle(behind).backgroundColor : "rgb(0 0 0 / 0)");
      for (const screen of [0, 255]) {
        const ground = over(lift, [screen, screen, screen, 1]);
        const lights = [luminance(seen(chain, ink, ground)), luminance(seen(chain, [0, 0, 0, 0], ground))];
        const contrast = (Math.max(...lights) + 0.05) / (Math.min(...lights) + 0.05);
        if (contrast < lowest.contrast) lowest = { text, contrast };
      }
    }
    return lowest;
  });
}

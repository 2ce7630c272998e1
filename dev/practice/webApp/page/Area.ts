import { byId } from "../../../../src/pages/shared/page.ts";
import type { EngineWishes } from "../../engine/wishes.ts";
import { askPractice, button, element, say } from "./parts.ts";

/** One entry of the side list, and what it shows. */
export class Area {
  readonly panel = element("div");
  /** Stands apart, under all that a clinic would see. */
  #trouble = element("fieldset");
  #outcome = element("p");

  constructor(about: string) {
    this.#trouble.className = "trouble";
    this.#trouble.hidden = true;
    this.#outcome.role = "status";
    this.#trouble.append(element("legend", "Make things go wrong"), this.#outcome);
    this.panel.role = "tabpanel";
    this.panel.ariaDescription = about;
    this.panel.append(this.#trouble);
  }

  /** Adds a card. The markup is the page's own; whatever Tarnel answers goes in as text. */
  section(markup: string): HTMLElement {
    const section = element("section");
    section.innerHTML = markup;
    this.#trouble.before(section);
    return section;
  }

  /** Calls each time the person opens this area. */
  whenOpened(refresh: () => unknown): void {
    this.panel.addEventListener("opened", refresh);
  }

  /** Has every card show anew how things stand. */
  refresh(): void {
    this.panel.dispatchEvent(new Event("opened"));
  }

  /** Adds a button that no clinic would have. What it answers is said beside it. */
  trouble(label: string, act: () => Promise<string>): void {
    this.#trouble.hidden = false;
    this.#outcome.before(button(label, this.#outcome, async () => say(this.#outcome, await act())));
  }

  troubleInNextRun(label: string, wishes: EngineWishes): void {
    this.trouble(label, async () => {
      await askPractice("/practice/next-run", wishes);
      return "The next run on screen will go that way. Once read, today's patients need no run for an hour.";
    });
  }
}

/** Lists the areas, and opens the one that was open before a reload, or else the first. */
export function showAreas(areas: Record<string, { about: string; cards: ((area: Area) => void)[] }>): void {
  const shown = Object.entries(areas).map(([name, { about, cards }]) => {
    const area = new Area(about);
    const tab = element("button", name);
    tab.role = "tab";
    tab.addEventListener("click", () => open(name));
    byId("areas").append(tab);
    byId("shown").append(area.panel);
    for (const fill of cards) fill(area);
    return { name, tab, panel: area.panel };
  });
  const open = (wanted: string) => {
    sessionStorage.setItem("area", wanted);
    byId("shown").scrollTop = 0;
    for (const { name, tab, panel } of shown) {
      tab.ariaSelected = String(name === wanted);
      panel.hidden = name !== wanted;
      if (name === wanted) panel.dispatchEvent(new Event("opened"));
    }
  };
  open(sessionStorage.getItem("area") ?? shown[0]?.name ?? "");
}

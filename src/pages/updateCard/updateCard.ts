// The update card: one line, its buttons, and a ground on which they can be read over whatever lies under them.
import type { UpdateCardApi } from "../../pageApi/updateCard.ts";
import { make, setText } from "../shared/dom.ts";
import { type Colour, glassForRows, type HudGlass } from "../shared/liftRules.ts";
import { byId } from "../shared/page.ts";

declare const updateCard: UpdateCardApi;

const WASH = 0.15;
/** However plain the screen is, its own words must not shine through ours. */
const LEAST_LIFT = 0.6;

const card = byId("card");
let glass: HudGlass | null = null;

updateCard.onState(render);
Object.assign(globalThis, { __renderUpdateCard: render });

function render(state: unknown): void {
  if (typeof state !== "object" || state === null) return;
  const { text, mode, buttons, rows }: Record<string, unknown> = { ...state };
  setText(byId("text"), typeof text === "string" ? text.slice(0, 120) : "");
  card.dataset.mode = typeof mode === "string" ? mode : "available";
  byId("progress").hidden = mode !== "updating";
  byId("buttons").replaceChildren(...firstOf(buttons, 3).flatMap(buttonFor));

  const samples = firstOf(rows, 16)
    .map((row) => firstOf(row, 64).filter(isColour))
    .filter((row) => row.length > 0);
  if (samples.length === 0) return;
  glass = glassForRows(samples, glass?.ground ?? null);
  card.dataset.ground = glass.ground;
  card.style.setProperty("--opacity", (1 - (1 - WASH) * (1 - Math.max(glass.lift, LEAST_LIFT))).toFixed(3));
}

function buttonFor(entry: unknown, place: number): HTMLButtonElement[] {
  const { choice, label } = Object(entry);
  if (typeof choice !== "string" || typeof label !== "string") return [];
  const button = make("button", place === 0 ? "primary" : "", label.slice(0, 24));
  button.addEventListener("click", () => updateCard.choose(choice));
  return [button];
}

function firstOf(list: unknown, most: number): unknown[] {
  return Array.isArray(list) ? list.slice(0, most) : [];
}

function isColour(value: unknown): value is Colour {
  return Array.isArray(value) && value.length === 3 && value.every(Number.isFinite);
}

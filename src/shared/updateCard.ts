// What the update card's page and the main process agree on. Its two channels run over the page's own message port, so
// they stand in no table and no other page reaches them.

export const UPDATE_CARD_STATE_CHANNEL = "update-card:state";
export const UPDATE_CARD_CHOOSE_CHANNEL = "update-card:choose";

const CHOICES = ["update_now", "later", "hide"] as const;

export type UpdateCardChoice = (typeof CHOICES)[number];
export type UpdateCardMode = "available" | "after_appointment" | "waiting" | "disk_full" | "updating";

interface UpdateCardView {
  mode: UpdateCardMode;
  text: string;
  buttons: { choice: UpdateCardChoice; label: string }[];
}

export interface UpdateCardPaint extends UpdateCardView {
  /** The colours of the screen under the card. With none, the page keeps its ground. */
  rows: [red: number, green: number, blue: number][][] | null;
}

const OK: UpdateCardView["buttons"] = [{ choice: "hide", label: "OK" }];

const VIEWS: Record<UpdateCardMode, Omit<UpdateCardView, "mode">> = {
  available: {
    text: "A new version of Corvane is available",
    buttons: [
      { choice: "update_now", label: "Update now" },
      { choice: "later", label: "Later" },
    ],
  },
  after_appointment: { text: "Corvane will update when this appointment ends", buttons: OK },
  waiting: { text: "Corvane will update in a moment", buttons: OK },
  disk_full: { text: "Corvane can't update: the disk is too full", buttons: OK },
  updating: { text: "Updating Corvane… it will reopen by itself", buttons: [] },
};

export function updateCardView(mode: UpdateCardMode): UpdateCardView {
  return { mode, ...VIEWS[mode] };
}

export function updateCardChoiceFor(raw: unknown): UpdateCardChoice | null {
  return CHOICES.find((choice) => choice === raw) ?? null;
}
